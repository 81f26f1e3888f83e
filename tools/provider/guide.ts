/*
 * Generates a TV guide piece by piece: the head, the channels, then their programmes in blocks of
 * six hours. Times and texts follow from the block's place since 1970 and the channel's number,
 * not from the moment of the call, so guides made at different times agree where they overlap.
 */
import type { Catalogue, Channel } from './catalogue.ts'
import { words } from './words.ts'

const minute = 60_000
const day = 24 * 60 * minute
/** The lengths of the programmes in minutes. Together they last six hours, and then come again. */
const lengths = [30, 60, 90, 45, 15, 120]
/**
 * Must equal the sum of `lengths`, or blocks would overlap or leave gaps.
 */
const round = 6 * 60 * minute

/**
 * The guide as XMLTV, from two days ago to three days ahead. A programme keeps its time and title however often the
 * guide is made.
 */
export function* guide(catalogue: Catalogue, base: string, now = Date.now()): Generator<string> {
  // Kept as an array because it is gone through twice, and a generator can be used only once.
  const channels = [...guideChannels(catalogue)]
  yield '<?xml version="1.0" encoding="UTF-8"?>\n<tv generator-info-name="Sample provider">\n'
  for (const { id, name, guideId } of channels) {
    yield `<channel id="${guideId}"><display-name>${escape(name)}</display-name><icon src="${base}/logo/${id}.png"/></channel>\n`
  }
  for (const channel of channels) {
    // Rounds down to a whole block, so the guide may begin up to six hours earlier than two days
    // ago.
    for (let start = Math.floor((now - 2 * day) / round) * round; start < now + 3 * day; start += round) {
      yield programmes(channel, start)
    }
  }
  yield '</tv>\n'
}

function* guideChannels(catalogue: Catalogue) {
  const { channels, guideChannels: last } = catalogue.size
  for (let id = 1; id <= Math.min(channels, last); id++) {
    const channel = catalogue.channel(id)
    // Skips channels without a guide id, or whose id doesn't begin with their own number.
    if (channel.guideId?.startsWith(`${id}.`)) yield channel
  }
}

function programmes({ id, language, guideId }: Channel, from: number) {
  const { programmes, plots, genres, people, episode, utcOffsetHours } = words[language]
  let text = ''
  let start = from
  for (const [index, length] of lengths.entries()) {
    const stop = start + length * minute
    // Rises by one per programme, across blocks too. Block 10, index 2 and channel 4 give 60 + 2 +
    // 12 = 74, hence episode 35.
    const number = (from / round) * lengths.length + index + id * 3
    text +=
      `<programme start="${xmltvTime(start, utcOffsetHours)}" stop="${xmltvTime(stop, utcOffsetHours)}" channel="${guideId}">` +
      `<title lang="${language}">${escape(programmes[number % programmes.length]!)}</title>` +
      (index % 3 === 0 ? `<sub-title lang="${language}">${episode} ${(number % 40) + 1}</sub-title>` : '') +
      `<desc lang="${language}">${escape(plots[number % plots.length]!)}</desc>` +
      (index % 2 === 0 ? `<credits><director>${people[0]}</director><actor>${people[1]}</actor></credits>` : '') +
      `<category lang="${language}">${genres[number % genres.length]}</category>` +
      (index === 5 ? '<rating system="Age"><value>12</value></rating>' : '') +
      (index % 2 === 1 ? `<star-rating><value>${number % 11}/10</value></star-rating>` : '') +
      '</programme>\n'
    start = stop
  }
  return text
}

/** Local time and its offset, such as `20260301203000 +0100`. */
function xmltvTime(time: number, utcOffsetHours: number) {
  // Shifts the time so that the UTC digits of `toISOString` read as local time.
  const local = new Date(time + utcOffsetHours * 60 * minute)
  // Fits only whole offsets from 0 to 9 hours.
  return `${local.toISOString().replace(/\D/g, '').slice(0, 14)} +0${utcOffsetHours}00`
}

function escape(text: string) {
  // `&` must go first, or the one in `&lt;` would be escaped again.
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
}
