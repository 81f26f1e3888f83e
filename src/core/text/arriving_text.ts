/**
 * The most bytes that are decoded at once. Larger pieces make decoding take three times as long, since the system is
 * asked for memory each time.
 */
export const textPieceBytes = 32 * 1024

/**
 * Decodes text as it arrives. Nearly all text is UTF-8, whatever it declares. A piece that isn't UTF-8 is decoded as
 * declared or, without a declaration, in the encoding that its letters suggest.
 */
export class ArrivingText {
  /** The content type from the server, and the start of the text. Either may name the encoding. */
  #start: string
  #startBytes = 200
  /** The last bytes that came. They aren't decoded yet, since the rest of their letter may still follow. */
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
      // A text with more whole letters than broken ones is UTF-8, in which some names were cut within a letter.
      const letters = text.match(/[^\0-\x7f\ufffd]/g)?.length ?? 0
      if (letters > text.match(/\ufffd/g)!.length) return text
      return (declaredDecoder(this.#start) ?? this.#likely.decoderFor(piece)).decode(piece)
    }
  }
}

const utf8 = new TextDecoder()
/** Decodes UTF-8, but throws on any broken letter. `utf8` is tried first, since it takes half the time. */
const strictUtf8 = new TextDecoder('utf-8', { fatal: true })
const western = new TextDecoder('windows-1252')
const cyrillic = new TextDecoder('windows-1251')
const arabic = new TextDecoder('windows-1256')

/** Finds where the bytes can be cut without breaking a letter: behind the last byte of ASCII that is no part of one. */
function endOfLetters(bytes: Uint8Array, from: number, limit: number): number {
  let end = limit
  while (end > from && (bytes[end - 1]! >= 0x80 || mayBePartOfLetter(bytes, end - 1))) end--
  if (end > from || limit - from < textPieceBytes) return end
  // Without any ASCII, the piece is cut before its last letter, as the rest of that letter may be in the next piece. A
  // letter of UTF-8 has four bytes at most.
  end = limit - 1
  while (end > limit - 4 && (bytes[end]! & 0xc0) === 0x80) end--
  return end
}

/** Whether the byte is a digit that may be part of a letter: GB18030 has letters such as 0x83 "6" 0x84 "3". */
function mayBePartOfLetter(bytes: Uint8Array, at: number): boolean {
  return bytes[at]! >= 0x30 && bytes[at]! <= 0x39 && bytes[at - 1]! >= 0x80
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
