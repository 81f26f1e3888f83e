import { decodeEntities } from '../../../core/text/entities.ts'

/** Receives the document's elements in their order. */
export interface XmlReceiver {
  open(name: string): void
  close(name: string): void
}

/** The longest tag or text that is accepted, in characters. A longer one never ends, because the document is broken. */
export const longestPiece = 1024 * 1024

export class EndlessXml extends Error {}

/**
 * Reads XML as it arrives, and forgives what guides get wrong: a bare "&" or "<" is text, and a missing quotation mark
 * costs one tag instead of all that follows.
 */
export class XmlTokeniser {
  readonly #receiver: XmlReceiver
  /** What is still unread of earlier chunks, followed by the last chunk. */
  #xml = ''
  /** Where reading goes on in `#xml`. The receiver has got everything before. */
  #at = 0
  #tagEnd = 0
  #nextReference = 0
  #text: string | null = null
  /** While this is set, no text is collected. */
  skipsText = false

  constructor(receiver: XmlReceiver) {
    this.#receiver = receiver
  }

  /** Starts to collect text, including that of inner elements. */
  startText() {
    this.#text = ''
    this.skipsText = false
  }

  takeText(): string {
    const text = this.#text ?? ''
    this.#text = null
    return text
  }

  /** Calls `tell` with each attribute of the element that is being opened. */
  readAttributes(tell: (name: string, value: string) => void) {
    const xml = this.#xml
    let at = this.#at
    for (;;) {
      const equals = xml.indexOf('=', at)
      if (equals < 0 || equals > this.#tagEnd) return
      let open = equals + 1
      while (xml.charCodeAt(open) <= blank) open++
      const quote = xml[open]!
      const close = quote === '"' || quote === "'" ? xml.indexOf(quote, open + 1) : -1
      if (close < 0 || close > this.#tagEnd) return
      while (xml.charCodeAt(at) <= blank) at++
      tell(xml.slice(at, equals).trimEnd(), this.#decoded(open + 1, close))
      at = close + 1
    }
  }

  push(chunk: string) {
    // `join` makes one text. With `+` the engine would keep two parts, in which each search takes longer.
    const xml = [this.#xml.slice(this.#at), chunk].join('')
    this.#xml = xml
    this.#at = 0
    this.#nextReference = 0
    let name = ''
    let open = xml.indexOf('<')
    while (open >= 0 && open + 1 < xml.length) {
      const first = xml.charCodeAt(open + 1)
      const next = xml.indexOf('<', open + 1)
      let end: number
      if (first === slash) {
        end = open + 2 + name.length
        // Expects the end of the element that was opened last, as is usual: most elements hold only text.
        if (end >= xml.length || xml.charCodeAt(end) !== greater || !xml.startsWith(name, open + 2)) {
          end = xml.indexOf('>', open)
          if (end < 0) break
          name = xml.slice(open + 2, end).trimEnd()
        }
        this.#addText(open)
        this.#receiver.close(name)
      } else if (isNameStart(first)) {
        const nameEnd = endOfName(xml, open + 2)
        end = endOfTag(xml, nameEnd, next)
        if (end < 0) break
        this.#addText(open)
        name = xml.slice(open + 1, nameEnd)
        this.#at = nameEnd
        this.#tagEnd = end
        this.#receiver.open(name)
        if (xml.charCodeAt(end - 1) === slash) this.#receiver.close(name)
      } else if (first === exclamationMark || first === questionMark) {
        const [start, stop] = sections.find(([start]) => xml.startsWith(start, open))!
        const inside = open + start.length
        end = xml.indexOf(stop, inside)
        // "<!" may also be the beginning of "<![CDATA[", whose rest is still to come.
        if (end < 0 || (start === '<!' && xml.length - open < cdata.length)) break
        this.#addText(open)
        if (start === cdata && this.#text !== null && !this.skipsText) this.#text += xml.slice(inside, end)
        end += stop.length - 1
      } else {
        open = next
        continue
      }
      this.#at = end + 1
      open = next < 0 || next > end ? next : xml.indexOf('<', end)
    }
    if (open < 0 && this.#text === null) this.#at = xml.length
    if (xml.length - this.#at > longestPiece) throw new EndlessXml()
  }

  #addText(to: number) {
    if (this.#text !== null && !this.skipsText && this.#at < to) this.#text += this.#decoded(this.#at, to)
  }

  #decoded(from: number, to: number): string {
    const text = this.#xml.slice(from, to)
    if (this.#nextReference < from) {
      const next = this.#xml.indexOf('&', from)
      this.#nextReference = next < 0 ? this.#xml.length : next
    }
    return this.#nextReference < to ? decodeEntities(text) : text
  }
}

const slash = 0x2f
const greater = 0x3e
const doubleQuote = 0x22
const singleQuote = 0x27
const exclamationMark = 0x21
const questionMark = 0x3f
const blank = 0x20

const cdata = '<![CDATA['
/** How comments, literal texts and declarations begin and end. The first row that fits counts. */
const sections = [
  ['<!--', '-->'],
  [cdata, ']]>'],
  ['<?', '?>'],
  ['<!', '>'],
] as const

function isNameStart(code: number) {
  return (code >= 0x61 && code <= 0x7a) || (code >= 0x41 && code <= 0x5a) || code === 0x5f || code >= 0x80
}

function endOfName(xml: string, from: number): number {
  for (let at = from; at < xml.length; at++) {
    const code = xml.charCodeAt(at)
    if (code <= blank || code === slash || code === greater) return at
  }
  return xml.length
}

/**
 * Where the tag's ">" stands, or -1 when it is still to come. An attribute's value may contain a ">" but no "<", so the
 * tag ends before `next`, where the next "<" stands.
 */
function endOfTag(xml: string, from: number, next: number): number {
  const limit = next < 0 ? xml.length : next
  for (let at = from; at < limit; at++) {
    const code = xml.charCodeAt(at)
    if (code === greater) return at
    if (code !== doubleQuote && code !== singleQuote) continue
    at = xml.indexOf(xml[at]!, at + 1)
    if (at < 0) break
  }
  return next < 0 ? -1 : xml.indexOf('>', from)
}
