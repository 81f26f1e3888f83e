import { AppLogger } from '../../../core/log/logger.ts'
import { decodeEntities, withFewAccents, withoutControls } from '../../../core/text/entities.ts'
import { EndlessXml, longestPiece, XmlTokeniser, type XmlReceiver } from './xml_tokeniser.ts'

export interface XmltvChannel {
  id: string
  displayNames: string[]
  iconUrl: string | null
}

export interface XmltvProgramme {
  channelId: string
  /** Seconds since 1970, as the database keeps them. */
  start: number
  /** Null if the feed names no end. */
  stop: number | null
  title: string
  subTitle: string | null
  description: string | null
  /** Everybody who is credited, in the feed's order. */
  cast: string | null
  /** A score, such as "3/5". What XMLTV calls a rating is an age. */
  rating: string | null
  categories: string[]
}

/**
 * Reads those parts of an XMLTV document that the guide keeps. Incomplete entries are skipped and counted. Programmes
 * of unwanted channels are passed over unread: most guides are for many more channels than a playlist has.
 */
export class XmltvParser implements XmlReceiver {
  readonly #xml = new XmlTokeniser(this)
  readonly #onChannel: (channel: XmltvChannel) => void
  readonly #onProgramme: (programme: XmltvProgramme) => void
  readonly #isWanted: (channelId: string) => boolean
  #channel: XmltvChannel | null = null
  #programme: ProgrammeDraft | null = null
  #isUsable = false
  #context: 'credits' | 'star-rating' | null = null
  /** The element whose text is being collected. */
  #captured: string | null = null
  /** How many characters were read of the channel or programme that is still open, without its first chunk. */
  #entryLength = 0
  #badAttributes = 0
  #emptyTitles = 0
  #channelsWithoutId = 0
  /** Whether the document is a guide at all, be it an empty one. */
  isXmltv = false
  /** Whether the end of the guide is still to come. */
  isOpen = false

  constructor(
    onChannel: (channel: XmltvChannel) => void,
    onProgramme: (programme: XmltvProgramme) => void,
    isWanted: (channelId: string) => boolean,
  ) {
    this.#onChannel = onChannel
    this.#onProgramme = onProgramme
    this.#isWanted = isWanted
  }

  push(chunk: string) {
    const before = this.#programme ?? this.#channel
    this.#xml.push(chunk)
    const entry = this.#programme ?? this.#channel
    this.#entryLength = entry && entry === before ? this.#entryLength + chunk.length : 0
    // Gives up when an entry never closes. It would fill the memory, since each tag inside takes some.
    if (this.#entryLength > longestPiece) throw new EndlessXml()
  }

  /** Logs how much of the document was skipped. Call this when it has ended or broken off. */
  logSkipped() {
    const programmes = this.#badAttributes + this.#emptyTitles
    if (programmes === 0 && this.#channelsWithoutId === 0) return
    AppLogger.warn(
      `XMLTV: skipped ${programmes} malformed programme(s) (${this.#badAttributes} with bad channel/start/stop attrs, ` +
        `${this.#emptyTitles} with empty titles) and ${this.#channelsWithoutId} channel(s) with no id in this feed`,
    )
  }

  open(name: string) {
    if (this.#programme) {
      if (!this.#isUsable) return
      switch (name) {
        case 'title':
        case 'sub-title':
        case 'desc':
        case 'category':
          return this.#capture(name)
        case 'credits':
        case 'star-rating':
          this.#context = name
          return
        case 'value':
          if (this.#context === 'star-rating') this.#capture(name)
          return
        case 'director':
        case 'actor':
        case 'writer':
        case 'producer':
        case 'presenter':
        case 'composer':
          if (this.#context === 'credits') this.#capture(name)
          return
        // Skips the addresses of pictures and pages in a person's element, since they don't belong to the name.
        case 'image':
        case 'url':
          this.#xml.skipsText = this.#context === 'credits'
      }
    } else if (this.#channel) {
      if (name === 'display-name') this.#capture(name)
      else if (name === 'icon') this.#readIcon(this.#channel)
    } else if (name === 'tv' || name === 'channel' || name === 'programme') {
      this.isXmltv = true
      if (name === 'tv') this.isOpen = true
      else if (name === 'programme') this.#openProgramme()
      else this.#openChannel()
    }
  }

  close(name: string) {
    if (name === this.#captured) {
      const text = this.#endCapture()
      if (this.#programme) keepText(this.#programme, name, text)
      else if (text) this.#channel?.displayNames.push(text)
    } else if (this.#programme) {
      if (name === 'image' || name === 'url') this.#xml.skipsText = false
      else if (name === 'credits' || name === 'star-rating') this.#context = null
      else if (name === 'programme') this.#closeProgramme(this.#programme)
    } else if (this.#channel) {
      if (name === 'channel') this.#closeChannel(this.#channel)
    } else if (name === 'tv') {
      this.isOpen = false
    }
  }

  #capture(name: string) {
    this.#captured = name
    this.#xml.startText()
  }

  #endCapture() {
    this.#captured = null
    // Decoded a second time, since many guides hold texts that were already escaped for web pages.
    return withFewAccents(decodeEntities(this.#xml.takeText())).trim()
  }

  #openChannel() {
    const channel: XmltvChannel = { id: '', displayNames: [], iconUrl: null }
    this.#xml.readAttributes((name, value) => {
      if (name === 'id') channel.id = decodeEntities(value)
    })
    this.#channel = channel
  }

  #readIcon(channel: XmltvChannel) {
    this.#xml.readAttributes((name, value) => {
      if (name === 'src') channel.iconUrl = value
    })
  }

  #closeChannel(channel: XmltvChannel) {
    this.#endCapture()
    this.#channel = null
    if (channel.id) this.#onChannel({ ...channel, iconUrl: channel.iconUrl || null })
    else this.#channelsWithoutId++
  }

  #openProgramme() {
    let channelId = ''
    let start: number | null = null
    let stop: number | null = null
    this.#xml.readAttributes((name, value) => {
      if (name === 'start') start = parseXmltvTimeOrNull(value)
      else if (name === 'stop') stop = parseXmltvTimeOrNull(value)
      else if (name === 'channel') channelId = decodeEntities(value)
    })
    const isComplete = channelId !== '' && start !== null
    if (!isComplete) this.#badAttributes++
    this.#isUsable = isComplete && this.#isWanted(channelId)
    this.#programme = {
      channelId,
      start: start ?? 0,
      stop,
      title: null,
      subTitle: null,
      description: null,
      cast: null,
      rating: null,
      categories: [],
    }
  }

  #closeProgramme(programme: ProgrammeDraft) {
    this.#endCapture()
    this.#programme = null
    this.#context = null
    if (!this.#isUsable) return
    if (programme.title) this.#onProgramme(programme as XmltvProgramme)
    else this.#emptyTitles++
  }
}

type ProgrammeDraft = Omit<XmltvProgramme, 'title'> & { title: string | null }

/** Stores a text of the programme. Only the first title, description and rating count. */
function keepText(programme: ProgrammeDraft, name: string, text: string) {
  switch (name) {
    case 'title':
      programme.title ??= withoutControls(text)
      break
    case 'sub-title':
      programme.subTitle ??= text || null
      break
    case 'desc':
      programme.description ??= text || null
      break
    case 'value':
      // "0/10" is what guides write for an unrated programme.
      if (Number.parseFloat(text.replace(',', '.')) !== 0) programme.rating ??= text || null
      break
    case 'category':
      if (text) programme.categories.push(text)
      break
    default:
      if (text) programme.cast = programme.cast ? `${programme.cast}, ${text}` : text
  }
}

/**
 * Reads a time such as `20260301203000 +0100` as seconds since 1970. The seconds may be missing, a time without an
 * offset is in UTC, and fields out of range carry over.
 */
export const parseXmltvTimeOrNull = (text: string | undefined) => timeOrNull(text ?? '')

/** Keeps `read` from reading the same text twice in a row, since most programmes begin when the one before ends. */
function rememberLast<T>(read: (text: string) => T): (text: string) => T {
  let last: { text: string; told: T } | null = null
  return (text) => {
    if (last?.text !== text) last = { text, told: read(text) }
    return last.told
  }
}

const timeOrNull = rememberLast((text) => {
  const time = text.trim()
  const field = (at: number) => digitPair(time, at)
  const hasSeconds = isDigit(time.charCodeAt(12))
  const minutes = field(8) * 60 + field(10)
  const local = daySeconds(time.slice(0, 8)) + minutes * 60 + (hasSeconds ? field(12) : 0)
  const offset = offsetSeconds(time.slice(hasSeconds ? 14 : 12))
  return Number.isNaN(local - offset) ? null : local - offset
})

const daySeconds = rememberLast((day) => {
  const field = (at: number) => digitPair(day, at)
  return Date.UTC(field(0) * 100 + field(2), field(4) - 1, field(6)) / 1000
})

const offsetSeconds = rememberLast((written) => {
  const text = written.trim()
  if (text === '') return 0
  const sign = text[0]
  if (sign !== '+' && sign !== '-') return (zoneHours[text.toUpperCase()] ?? Number.NaN) * 3600
  const told = text.slice(1).replaceAll(' ', '')
  // "+01" has hours alone, without minutes.
  const digits = told.length === 1 || told.length === 2 ? `${told.padStart(2, '0')}00` : told
  if (digits.length !== 4) return Number.NaN
  const seconds = (digitPair(digits, 0) * 60 + digitPair(digits, 2)) * 60
  return sign === '+' ? seconds : -seconds
})

/** How many hours a named zone is ahead of UTC. Of zones with the same name, the one with the most viewers counts. */
const zoneHours: Record<string, number> = Object.fromEntries(
  Object.entries({
    '-10': 'HST',
    '-9': 'AKST',
    '-8': 'PST AKDT',
    '-7': 'MST PDT',
    '-6': 'CST MDT',
    '-5': 'EST CDT',
    '-4': 'AST EDT',
    '-3': 'ADT ART BRT',
    '0': 'Z UT UTC GMT WET',
    '1': 'BST CET MET MEZ WEST',
    '2': 'CEST EET MEST MESZ SAST',
    '3': 'EEST MSK TRT',
    '5': 'PKT',
    '5.5': 'IST',
    '8': 'AWST HKT SGT',
    '9': 'JST KST',
    '9.5': 'ACST',
    '10': 'AEST',
    '10.5': 'ACDT',
    '11': 'AEDT',
    '12': 'NZST',
    '13': 'NZDT',
  }).flatMap(([hours, names]) => names.split(' ').map((name) => [name, Number(hours)])),
)

const isDigit = (code: number) => code >= 0x30 && code <= 0x39

/** The two digits at `at` as a number, or NaN when anything else stands there. */
function digitPair(text: string, at: number): number {
  const tens = text.charCodeAt(at) - 0x30
  const ones = text.charCodeAt(at + 1) - 0x30
  return tens >= 0 && tens <= 9 && ones >= 0 && ones <= 9 ? tens * 10 + ones : Number.NaN
}
