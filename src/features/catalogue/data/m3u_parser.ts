import { hasControls } from '../../../core/network/allowed_addresses.ts'
import { AppLogger } from '../../../core/log/logger.ts'
import { describeHostRedacted } from '../../../core/log/redaction.ts'
import { decodeEntities, withoutControls } from '../../../core/text/entities.ts'
import { shiftTemplate } from '../catchup_template.ts'
import { M3uNotAPlaylistException, M3uTooLargeException } from '../import_errors.ts'
import { WarningLimit } from './warning_limit.ts'

export interface M3uEntry {
  name: string
  streamUrl: string
  tvgId: string | null
  tvgLogo: string | null
  groupTitle: string | null
  tvArchive: boolean
  tvArchiveDays: number
  catchupSource: string | null
  tvgType: string | null
  /** The provider marks it as a file, whatever the mark says. */
  hasMediaMarker: boolean
}

const longestLine = 65_536
const mostEntries = 500_000

/** The last entry, where the text may end inside it: without an address, or with the beginning of one. */
export type OpenM3uEntry = Pick<M3uEntry, 'name' | 'streamUrl'>

/**
 * Turns the pieces of an M3U text into its entries, a list for each piece. Fails when the text is no playlist, has no
 * entry or too many.
 */
export async function* parseM3u(
  pieces: AsyncIterable<string>,
  tellOpenEntry: (entry: OpenM3uEntry) => void = () => {},
): AsyncGenerator<M3uEntry[]> {
  const parser = new M3uParser()
  try {
    for await (const piece of pieces) yield parser.read(piece)
    const rest = parser.readEnd()
    const open = parser.lacksAddress ? { name: '', streamUrl: '' } : rest[0]
    if (open) tellOpenEntry(open)
    yield rest
  } finally {
    parser.tellSkipped()
  }
}

class M3uParser {
  /** An entry has begun, readable or not. */
  lacksAddress = false
  #entries: M3uEntry[] = []
  #count = 0
  /** The beginning of a line whose end is still to come. */
  #rest = ''
  /** Of a line that is too long already, nothing is kept. */
  #skipsToNextLine = false
  #isPlaylist = false
  /** An entry whose address is yet to come. */
  #pending: M3uEntry | null = null
  #pendingGroup: string | null = null
  #lineNumber = 0
  #longLines = 0
  readonly #warnings = new WarningLimit('M3U')

  read(piece: string): M3uEntry[] {
    let start = 0
    for (let end = piece.indexOf('\n'); end >= 0; end = piece.indexOf('\n', start)) {
      // Only the first line is put together: copying each piece for it takes as long as reading it.
      const line = start === 0 ? this.#rest + piece.slice(0, end) : piece.slice(start, end)
      this.#readLine(line.charCodeAt(line.length - 1) === 13 ? line.slice(0, -1) : line)
      start = end + 1
    }
    this.#rest = start === 0 ? this.#rest + piece : piece.slice(start)
    if (this.#rest.length > longestLine + 1) {
      if (!this.#isPlaylist) this.#checkHeader(this.#rest.trim())
      this.#skipsToNextLine = true
      this.#rest = ''
    }
    return this.#take()
  }

  /** Gives the entry whose address has no line end behind it, if there is one. */
  readEnd(): M3uEntry[] {
    if (this.#rest !== '' && '#EXTINF'.startsWith(this.#rest)) this.lacksAddress = true
    if (this.#rest !== '' || this.#skipsToNextLine) this.#readLine(this.#rest)
    if (this.#count === 0) throw new M3uNotAPlaylistException('noEntries', 'playlist parsed to zero entries')
    return this.#take()
  }

  tellSkipped() {
    if (this.#longLines > 0) {
      AppLogger.warn(`M3U: skipped ${this.#longLines} line(s) longer than ${longestLine} characters`)
    }
    this.#warnings.end()
  }

  #take() {
    const entries = this.#entries
    this.#entries = []
    return entries
  }

  #readLine(untrimmed: string) {
    this.#lineNumber++
    // A header can be too long as well: some name dozens of guides.
    if (!this.#isPlaylist && !this.#skipsToNextLine) this.#checkHeader(untrimmed.trim())
    if (this.#skipsToNextLine || untrimmed.length > longestLine) {
      this.#skipsToNextLine = false
      this.#longLines++
      return
    }
    const line = untrimmed.trim()
    if (line === '') return
    if (line.charCodeAt(0) !== 35 /* # */) this.#readAddress(line)
    else if (line.startsWith('#EXTINF')) {
      const orphan = this.#pending
      if (orphan) {
        this.#warnings.add(() => `M3U: dropping orphaned EXTINF "${preview(orphan.name)}" (no URL before next EXTINF)`)
      }
      this.#pending = this.#readExtinf(line)
      this.lacksAddress = true
    } else if (line.startsWith('#EXTGRP:')) this.#pendingGroup = withoutControls(decodeEntities(line.slice(8))).trim()
  }

  #checkHeader(line: string) {
    if (line === '') return
    this.#isPlaylist = line.startsWith('#EXTM3U') || line.startsWith('#EXTINF')
    if (!this.#isPlaylist) {
      throw new M3uNotAPlaylistException('notPlaylistFormat', 'first meaningful line is not #EXTM3U or #EXTINF')
    }
  }

  #readAddress(address: string) {
    this.lacksAddress = false
    if (this.#pending) {
      if (++this.#count > mostEntries) throw new M3uTooLargeException(`M3U holds more than ${mostEntries} entries`)
      this.#pending.streamUrl = address
      this.#pending.groupTitle ??= this.#pendingGroup
      this.#entries.push(this.#pending)
    } else {
      this.#warnings.add(() => {
        const host = describeHostRedacted(URL.parse(address)?.hostname)
        return `M3U: stray URL at line ${this.#lineNumber} (${host}, ${address.length} chars) with no preceding EXTINF — skipping`
      })
    }
    this.#pending = null
    this.#pendingGroup = null
  }

  #readExtinf(line: string): M3uEntry | null {
    if (line.length < 8) {
      this.#warnings.add(() => `M3U: dropping malformed EXTINF line: "${preview(line)}"`)
      return null
    }
    const { attributes, name } = splitExtinf(line.slice(8))
    const entry = entryWithoutAddress(attributes, name)
    if (entry.name === '') {
      this.#warnings.add(() => `M3U: dropping EXTINF with no name: "${preview(line)}"`)
      return null
    }
    return entry
  }
}

/** The attributes that we read, by their names in the file. */
interface Attributes {
  'tvg-id': string
  'tvg-name': string
  'tvg-logo': string
  'tvg-type': string
  'tvg-rec': string
  'group-title': string
  catchup: string
  'catchup-days': string
  'catchup-source': string
  media: boolean
}

function entryWithoutAddress(attributes: Attributes, name: string): M3uEntry {
  const { catchup } = attributes
  const days = Number(attributes['catchup-days'])
  return {
    name: withoutControls(decodeEntities(name || attributes['tvg-name'])),
    streamUrl: '',
    tvgId: decodeEntities(attributes['tvg-id']) || null,
    tvgLogo: addressIn(attributes['tvg-logo']),
    groupTitle: withoutControls(decodeEntities(attributes['group-title'])) || null,
    tvArchive:
      isTruthy(catchup) ||
      isTruthy(attributes['tvg-rec']) ||
      catchup === 'default' ||
      catchup === 'append' ||
      catchup === 'shift' ||
      attributes['catchup-source'] !== '',
    tvArchiveDays: Number.isInteger(days) && days > 0 ? days : 0,
    catchupSource: addressIn(attributes['catchup-source']) ?? (catchup === 'shift' ? shiftTemplate : null),
    tvgType: attributes['tvg-type'] || null,
    hasMediaMarker: attributes.media,
  }
}

const addressIn = (value: string) => (hasControls(value.trim()) ? null : value.trim() || null)

/**
 * The name starts behind the first comma outside `key="…"`: group titles hold commas too. When quotes are so broken
 * that none is left, it is simply the first one.
 */
function splitExtinf(text: string): { attributes: Attributes; name: string } {
  const whole = scanAttributes(text)
  if (whole.comma >= 0) return { attributes: whole.attributes, name: text.slice(whole.comma + 1).trim() }
  const comma = text.indexOf(',')
  if (comma < 0) return { attributes: whole.attributes, name: '' }
  return { attributes: scanAttributes(text.slice(0, comma)).attributes, name: text.slice(comma + 1).trim() }
}

/** Reads `key="value"`, `key='value'` and `key=value` behind the first blank, up to the first comma between them. */
function scanAttributes(text: string): { attributes: Attributes; comma: number } {
  const attributes: Attributes = {
    'tvg-id': '',
    'tvg-name': '',
    'tvg-logo': '',
    'tvg-type': '',
    'tvg-rec': '',
    'group-title': '',
    catchup: '',
    'catchup-days': '',
    'catchup-source': '',
    media: false,
  }
  const firstBlank = text.indexOf(' ')
  let at = 0
  while (at < text.length) {
    const code = text.charCodeAt(at)
    if (code === comma) return { attributes, comma: at }
    if (!isLetter(code)) {
      at++
      continue
    }
    const keyStart = at
    while (isKeyPart(text.charCodeAt(at))) at++
    const keyEnd = at
    let valueStart = skipBlanks(text, at)
    if (text.charCodeAt(valueStart) !== equals) continue
    valueStart = skipBlanks(text, valueStart + 1)
    if (valueStart === text.length) continue
    const quote = text[valueStart]!
    const closing = quote === '"' || quote === "'" ? text.indexOf(quote, valueStart + 1) : -1
    if (closing >= 0) {
      at = closing + 1
    } else {
      at = valueStart
      while (at < text.length && text.charCodeAt(at) !== comma && !isBlank(text.charCodeAt(at))) at++
    }
    if (firstBlank < 0 || keyStart < firstBlank) continue
    const value = closing >= 0 ? text.slice(valueStart + 1, closing) : text.slice(valueStart, at)
    keep(attributes, text.slice(keyStart, keyEnd), value)
  }
  return { attributes, comma: -1 }
}

function keep(attributes: Attributes, key: string, value: string) {
  switch (key) {
    case 'tvg-id':
    case 'tvg-name':
    case 'tvg-logo':
    case 'tvg-type':
    case 'tvg-rec':
    case 'group-title':
    case 'catchup':
    case 'catchup-days':
    case 'catchup-source':
      attributes[key] = value
      break
    case 'media':
    case 'media-dir':
    case 'media-size':
      attributes.media = true
      break
    default:
      if (/[A-Z]/.test(key)) keep(attributes, key.toLowerCase(), value)
  }
}

const comma = 44
const equals = 61

function isLetter(code: number): boolean {
  return (code >= 97 && code <= 122) || (code >= 65 && code <= 90)
}

function isKeyPart(code: number): boolean {
  return isLetter(code) || (code >= 48 && code <= 57) || code === 95 || code === 45
}

function isBlank(code: number): boolean {
  return code === 32 || (code >= 9 && code <= 13) || (code >= 160 && /\s/.test(String.fromCharCode(code)))
}

function skipBlanks(text: string, from: number): number {
  while (isBlank(text.charCodeAt(from))) from++
  return from
}

function isTruthy(value: string): boolean {
  if (value === '') return false
  const plain = value.trim().toLowerCase()
  return plain === '1' || plain === 'true'
}

function preview(text: string): string {
  return text.length > 200 ? `${text.slice(0, 200)}…` : text
}
