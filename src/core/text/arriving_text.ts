/**
 * The most that is decoded at once. For larger texts the system is asked for memory, which takes three times as long.
 */
export const textPieceBytes = 32 * 1024

/**
 * Decodes text as it arrives. Nearly all text is UTF-8, whatever it declares. A piece that isn't is read in the
 * declared encoding, or else in the one that its letters look like.
 */
export class ArrivingText {
  /** The content type from the server, and the start of the text. Either may name the encoding. */
  #start: string
  #startBytes = 200
  /** The last bytes that came: the rest of their letter may still follow. */
  #rest = new Uint8Array()
  readonly #likely = new LikelyEncoding()

  constructor(contentType = '') {
    this.#start = `${contentType}\n`
  }

  *read(chunk: Uint8Array): Generator<string> {
    if (this.#startBytes > 0) {
      this.#start += western.decode(chunk.subarray(0, this.#startBytes))
      this.#startBytes -= chunk.length
    }
    const bytes = this.#rest.length === 0 ? chunk : joined(this.#rest, chunk)
    let at = 0
    while (at < bytes.length) {
      const limit = Math.min(at + textPieceBytes, bytes.length)
      const end = endOfLetters(bytes, at, limit)
      if (end === at) break
      yield this.#decode(bytes.subarray(at, end))
      at = end
    }
    this.#rest = bytes.slice(at)
  }

  readEnd(): string {
    return this.#decode(this.#rest)
  }

  #decode(piece: Uint8Array): string {
    const text = utf8.decode(piece)
    if (!text.includes('\ufffd')) return text
    try {
      return strictUtf8.decode(piece)
    } catch {
      // A few names that were cut within a letter don't make the text another encoding.
      const letters = text.match(/[^\0-\x7f\ufffd]/g)?.length ?? 0
      if (letters > text.match(/\ufffd/g)!.length) return text
      return (declaredDecoder(this.#start) ?? this.#likely.decoderFor(piece)).decode(piece)
    }
  }
}

const utf8 = new TextDecoder()
/** Throws on any broken letter. It takes twice as long as `utf8`, so that one comes first. */
const strictUtf8 = new TextDecoder('utf-8', { fatal: true })
const western = new TextDecoder('windows-1252')
const cyrillic = new TextDecoder('windows-1251')
const arabic = new TextDecoder('windows-1256')

/** The place up to which all letters are complete: behind a byte of ASCII, in whatever encoding. */
function endOfLetters(bytes: Uint8Array, from: number, limit: number): number {
  let end = limit
  while (end > from && bytes[end - 1]! >= 0x80) end--
  // So many bytes without any ASCII are no text, and may be cut anywhere.
  return end === from && limit - from >= textPieceBytes ? limit : end
}

function joined(a: Uint8Array, b: Uint8Array): Uint8Array {
  const whole = new Uint8Array(a.length + b.length)
  whole.set(a)
  whole.set(b, a.length)
  return whole
}

function declaredDecoder(start: string): TextDecoder | null {
  const [, name] = /\b(?:charset|encoding)\s*=\s*["']?([\w-]+)/i.exec(start) ?? []
  try {
    const decoder = name ? new TextDecoder(name) : null
    return decoder?.encoding === 'utf-8' ? null : decoder
  } catch {
    return null // an unknown encoding
  }
}

/** Guesses an encoding that isn't declared, from all letters beyond ASCII that have come so far. */
class LikelyEncoding {
  #all = 0
  #inWords = 0
  #frequentInArabic = 0

  decoderFor(piece: Uint8Array): TextDecoder {
    const text = arabic.decode(piece)
    const countOf = (letters: RegExp) => text.match(letters)?.join('').length ?? 0
    this.#all += countOf(/[^\0-\x7f]+/g)
    this.#inWords += countOf(/[^\0-\x7f]{3,}/g)
    this.#frequentInArabic += countOf(/[املنو]+/g)
    // Western words have only one or two letters beyond ASCII.
    if (this.#inWords < this.#all / 2) return western
    // In Cyrillic, the bytes of these five frequent Arabic letters are rare letters.
    return this.#frequentInArabic > this.#all / 4 ? arabic : cyrillic
  }
}
