/** Larger texts get memory of their own from the system each time, which takes three times as long. */
export const textPieceBytes = 32 * 1024

/**
 * Reads text as it arrives. Nearly all is UTF-8, whatever it declares; where a piece isn't, the declared encoding counts,
 * and where none is, the one that the letters look like.
 */
export class ArrivingText {
  /** What the server says of the text, and how that begins: either may name the encoding. */
  #start: string
  #startBytes = 200
  /** Letters whose end may still be to come. */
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
      // Names that were cut within a letter don't make it another encoding.
      const letters = text.match(/[^\0-\x7f\ufffd]/g)?.length ?? 0
      if (letters > text.match(/\ufffd/g)!.length) return text
      return (declaredDecoder(this.#start) ?? this.#likely.decoderFor(piece)).decode(piece)
    }
  }
}

const utf8 = new TextDecoder()
/** Takes twice as long. */
const strictUtf8 = new TextDecoder('utf-8', { fatal: true })
const western = new TextDecoder('windows-1252')
const cyrillic = new TextDecoder('windows-1251')
const arabic = new TextDecoder('windows-1256')

/** A byte of ASCII ends a letter in whatever encoding. */
function endOfLetters(bytes: Uint8Array, from: number, limit: number): number {
  let end = limit
  while (end > from && bytes[end - 1]! >= 0x80) end--
  // No text: it may be cut anywhere.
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
    return null // nobody knows that name
  }
}

/** Tells an encoding that nobody names by all letters beyond ASCII that have come so far. */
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
    // Western words have one or two of them.
    if (this.#inWords < this.#all / 2) return western
    // Where these five stand, Cyrillic has rare letters.
    return this.#frequentInArabic > this.#all / 4 ? arabic : cyrillic
  }
}
