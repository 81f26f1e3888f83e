import { StreamRefused } from './stream_failure.ts'
import { TransportStreamReader, type Programme } from './transport_stream.ts'

interface Piece {
  readonly packets: Buffer
  readonly programme: Programme
  /** Stream time at its end. */
  readonly seconds: number
}

/** So much may wait for the player before the provider has to. */
const mostWaitingBytes = 24 * 1024 * 1024
const mostBytesWithoutTables = 4 * 1024 * 1024
const mostPieceBytes = 64 * 1024
const mostKeptPieces = 500

/**
 * A transport stream as the provider sends it, over one connection, however often a player or a decoder starts anew:
 * what was sent last is kept for them.
 */
export class LiveStream {
  /** How much of what was sent stays here for the next reader. */
  keptSeconds = 0
  readonly reader = new TransportStreamReader()
  readonly #pieces: Piece[] = []
  /** The place in `#pieces` of what is sent next. */
  #next = 0
  /** Stream time at which the present reader began. */
  #readFrom = 0
  #waitingBytes = 0
  #end: { failure?: unknown } | null = null
  #change = Promise.withResolvers<void>()

  constructor(body: AsyncIterable<Uint8Array>) {
    this.#receive(body).then(
      () => this.#finish({}),
      (failure: unknown) => this.#finish({ failure }),
    )
  }

  /** The next reader begins where the player of the present one is: after so many seconds of what it got. */
  goBackTo(playedSeconds: number) {
    while (this.#next > 0 && this.#pieces[this.#next - 1]!.seconds > this.#readFrom + playedSeconds) {
      this.#next--
      this.#waitingBytes += this.#pieces[this.#next]!.packets.length
    }
  }

  /** It has ended, and all of it has been sent. */
  get isRead(): boolean {
    return this.#end !== null && this.#next === this.#pieces.length
  }

  /** What the next piece belongs to, or none at the end. Fails with what broke the stream. */
  async nextProgramme(): Promise<Programme | null> {
    return (await this.#peek())?.programme ?? null
  }

  /** The pieces of this programme, as they come. One reader at a time. */
  async *read(programme: Programme, signal: AbortSignal): AsyncGenerator<Piece> {
    this.#readFrom = this.#pieces[this.#next - 1]?.seconds ?? 0
    for (;;) {
      const piece = await this.#peek()
      if (signal.aborted || piece?.programme !== programme) return
      this.#next++
      this.#waitingBytes -= piece.packets.length
      while (piece.seconds - this.#pieces[0]!.seconds > this.keptSeconds || this.#next > mostKeptPieces) {
        this.#pieces.shift()
        this.#next--
      }
      this.#tellChange()
      yield piece
    }
  }

  async #peek(): Promise<Piece | null> {
    while (this.#next === this.#pieces.length) {
      if (this.#end?.failure) throw this.#end.failure
      if (this.#end) return null
      await this.#change.promise
    }
    return this.#pieces[this.#next]!
  }

  async #receive(body: AsyncIterable<Uint8Array>) {
    let early = Buffer.alloc(0)
    for await (const chunk of body) {
      for (let at = 0; at < chunk.length; at += mostPieceBytes) {
        const packets = this.reader.read(chunk.subarray(at, at + mostPieceBytes))
        const { programme, seconds } = this.reader
        if (programme) this.#pieces.push({ packets: Buffer.concat([early, packets]), programme, seconds })
        early = programme ? Buffer.alloc(0) : Buffer.concat([early, packets])
        this.#waitingBytes += packets.length
      }
      if (early.length > mostBytesWithoutTables) throw new StreamRefused('codec', 'the stream names no tracks')
      this.#tellChange()
      while (this.#waitingBytes > mostWaitingBytes) await this.#change.promise
    }
  }

  #finish(end: { failure?: unknown }) {
    this.#end = end
    this.#tellChange()
  }

  #tellChange() {
    this.#change.resolve()
    this.#change = Promise.withResolvers()
  }
}
