/**
 * Fills in the addresses of archives as M3U lists name them, such as "http://host/archive-{utc}-{duration}.m3u8" or
 * "?utc=${start}".
 */

/** The past programme that is wanted from an archive. */
export interface ArchivedProgramme {
  readonly name: string
  readonly tvgId: string
  readonly start: Date
  readonly stop: Date
  readonly now: Date
}

/** The template for a channel whose archive is marked as "shift" without an address. */
export const shiftTemplate = '?utc={utc}&lutc={lutc}'

/** Whether every word in braces is known. An address with an unknown word left in it plays nothing. */
export const isCatchupTemplate = (template: string | null): boolean => !!template && !unknownWord.test(template)

/** The address of a past programme. Null if the template has an unknown word. */
export function fillCatchupTemplate(template: string, programme: ArchivedProgramme): string | null {
  if (!isCatchupTemplate(template)) return null
  return template.replace(wordPattern, (_, word: string, format?: string) => {
    const value = words[word]!(programme)
    if (value instanceof Date) return format ? formatted(value, format) : String(seconds(value))
    // "{duration:60}" means the duration in units of 60 seconds. Rounded up, it doesn't cut off the programme's end.
    return String(typeof value === 'number' && Number(format) > 0 ? Math.ceil(value / Number(format)) : value)
  })
}

/** A word in braces, perhaps with a format or a unit behind it. */
const wordPattern = /\$?\{([^{}:]*)(?::([^{}]*))?\}/g

type Time = (programme: ArchivedProgramme) => Date
type Word = (programme: ArchivedProgramme) => string | number | Date

const start: Time = (programme) => programme.start
const stop: Time = (programme) => programme.stop
const now: Time = (programme) => programme.now
const length = ({ start, stop }: ArchivedProgramme) => seconds(stop) - seconds(start)

const words: Readonly<Record<string, Word>> = {
  start,
  utc: start,
  timestamp: start,
  end: stop,
  utcend: stop,
  lutc: now,
  now,
  offset: (programme) => seconds(programme.now) - seconds(programme.start),
  duration: length,
  duration_min: (programme) => wholeMinutes(length(programme)),
  name: ({ name }) => encodeURIComponent(name),
  tvg_id: ({ tvgId }) => tvgId,
  ...partsOf(start, { Y: 'Y', m: 'm', d: 'd', H: 'H', M: 'M', S: 'S' }),
  ...partsOf(start, longNames('start')),
  ...partsOf(stop, longNames('end')),
}

function longNames(time: string) {
  const names = { year_full: 'Y', year: 'Y', mon: 'm', day: 'd', hour: 'H', min: 'M', sec: 'S' }
  return Object.fromEntries(Object.entries(names).map(([name, letter]) => [`${time}_${name}`, letter]))
}

function partsOf(time: Time, letters: Record<string, string>): Record<string, Word> {
  return Object.fromEntries(
    Object.entries(letters).map(([word, letter]) => [word, (programme) => formatted(time(programme), letter)]),
  )
}

/** Finds unknown words with a single expression, since an import checks hundreds of thousands of templates. */
const unknownWord = new RegExp(String.raw`\{(?!(?:${Object.keys(words).join('|')})[:}])[^{}:]*(?::[^{}]*)?\}`)

/** Writes a time in UTC: "Y-m-d" gives "2024-03-03". */
function formatted(time: Date, format: string): string {
  const [year = '', ...others] = time.toISOString().split(/\D/)
  return format.replace(/[YmdHMS]/g, (letter) => (letter === 'Y' ? year : others['mdHMS'.indexOf(letter)]!))
}

const seconds = (time: Date) => Math.floor(time.getTime() / 1000)
export const wholeMinutes = (duration: number) => Math.floor((duration + 30) / 60)
