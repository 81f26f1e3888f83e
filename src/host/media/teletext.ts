import { packetBytes } from '../../core/network/transport_packets.ts'
import type { MediaEvent } from '../../platform/contracts.ts'
import type { ElementaryStream } from './programme_tables.ts'
import { clockAt, ticksPerSecond } from './stream_clock.ts'

/** The length of a line (data unit). A packet holds four lines, or the head of a unit (PES packet) and three lines. */
const lineBytes = 46
/** How many ends of texts are remembered, for texts that ffmpeg tells late. */
const mostEnds = 20

/**
 * Tells when a text on a page of teletext (EN 300 706) is gone. ffmpeg tells at once that a text appears, but for how
 * long only when it is over. That is too late for a live picture.
 */
export class TeletextEnds {
  readonly #stream: ElementaryStream
  readonly #clockPid: number
  readonly #tell: (event: MediaEvent) => void
  readonly #ends: number[] = []
  /** The encoder's clock: ffmpeg goes by it, since broadcasters' times for teletext are often wrong. */
  #seconds = 0
  /** The page whose lines are coming now. */
  #current = { magazine: -1, isOurs: false, rows: 0 }

  constructor(stream: ElementaryStream, clockPid: number, tell: (event: MediaEvent) => void) {
    this.#stream = stream
    this.#clockPid = clockPid
    this.#tell = tell
  }

  /** Passes on an event of ffmpeg's. A subtitle gets its end, if that is known. */
  tell(event: MediaEvent) {
    if (event.type !== 'subtitle') return this.#tell(event)
    const toSeconds = this.#ends.find((end) => end > event.fromSeconds) ?? event.toSeconds
    this.#tell({ ...event, toSeconds })
  }

  /** Reads the packets that ffmpeg gets. */
  read(packets: Buffer) {
    for (let at = 0; at < packets.length; at += packetBytes) {
      const pid = packets.readUInt16BE(at + 1) & 0x1fff
      const clock = pid === this.#clockPid ? clockAt(packets, at) : null
      if (clock !== null) this.#seconds = clock / ticksPerSecond
      if (pid !== this.#stream.pid) continue
      const starts = (packets[at + 1]! & 0x40) !== 0
      for (let line = at + 4 + (starts ? lineBytes : 0); line < at + packetBytes; line += lineBytes) {
        if (packets[line + 1] === lineBytes - 2) this.#readLine(packets, line + 4) // data_unit_length
      }
    }
  }

  /** Counts the lines of each page. A page begins with row 0, which names it. */
  #readLine(bytes: Buffer, at: number) {
    const address = byteAt(bytes, at)
    const [magazine, row] = [address & 7, address >> 3]
    if (row > 0) {
      if (magazine === this.#current.magazine) this.#current.rows++
      return
    }
    // A page without lines has no text any more. That is only known when the next page begins.
    if (this.#current.isOurs && this.#current.rows === 0) this.#end()
    const page = `${magazine || 8}${byteAt(bytes, at + 2)
      .toString(16)
      .padStart(2, '0')}`
    // Page "ff" has no content, and only ends the page before it.
    this.#current = { magazine, isOurs: !page.endsWith('ff') && page === (this.#stream.page ?? page), rows: 0 }
  }

  #end() {
    this.#ends.push(this.#seconds)
    if (this.#ends.length > mostEnds) this.#ends.shift()
    this.#tell({ type: 'subtitle', fromSeconds: this.#seconds, toSeconds: this.#seconds, text: '' })
  }
}

/** Reads a byte that is sent as two (Hamming 8/4). Each second bit is a check, and the lowest bit comes first. */
const byteAt = (bytes: Buffer, at: number) => halfAt(bytes[at]!) | (halfAt(bytes[at + 1]!) << 4)

const halfAt = (byte: number) => ((byte >> 6) & 1) | ((byte >> 3) & 2) | (byte & 4) | ((byte & 1) << 3)
