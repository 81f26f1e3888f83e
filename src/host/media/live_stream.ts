import { StreamRefused } from './stream_failure.ts'
import { TransportStreamReader, type Programme } from './transport_stream.ts'

interface Piece {
  readonly packets: Buffer
  /** None before the first. */
  readonly programme: Programme | null
  /** Stream time at its end. */
  readonly seconds: number
  /** How many bytes the stream had there. */
  readonly bytes: number
}

/** So much may wait for the player before the provider has to. */
const mostWaitingBytes = 24 * 1024 * 1024
const mostBytesWithoutTables = 4 * 1024 * 1024
const mostPieceBytes = 64 * 1024
/** Longer than any stream of a programme pauses. */
const mostSilentSeconds = 1.5
const mostKeptBytes = 32 * 1024 * 1024

/**
 * A transport stream as the provider sends it, over one connection, however often a player or a decoder starts anew:
 * what was sent last is kept for them.
 */
export class LiveStream {
  /** How much of what was sent stays here for the next reader. */
  keptSeconds = 0
  readonly reader = new TransportStreamReader()
  /** The first was sent, and only tells where the others begin. */
  readonly #pieces: Piece[] = [{ packets: Buffer.alloc(0), programme: null, seconds: 0, bytes: 0 }]
  /** The place in `#pieces` of what is sent next. */
  #next = 1
  /** Stream time at which the present reader began. */
  #readFrom = 0
  /** The programme of the tables, when they came, and it without what nobody sends. */
  #announced = { programme: null as Programme | null, atSeconds: 0, sent: null as Programme | null }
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
    while (this.#next > 1 && this.#sent.seconds > this.#readFrom + playedSeconds) this.#next--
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
    this.#readFrom = this.#sent.seconds
    for (;;) {
      const piece = await this.#peek()
      if (signal.aborted || piece?.programme !== programme) return
      this.#next++
      const { seconds, bytes } = piece
      while (seconds - this.#pieces[0]!.seconds > this.keptSeconds || bytes - this.#pieces[0]!.bytes > mostKeptBytes) {
        this.#pieces.shift()
        this.#next--
      }
      this.#tellChange()
      yield piece
    }
  }

  get #sent(): Piece {
    return this.#pieces[this.#next - 1]!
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
    let bytes = 0
    for await (const chunk of body) {
      for (let at = 0; at < chunk.length; at += mostPieceBytes) {
        const packets = this.reader.read(chunk.subarray(at, at + mostPieceBytes))
        const { seconds } = this.reader
        const programme = this.#programmeSent()
        bytes += packets.length
        if (programme) this.#pieces.push({ packets: Buffer.concat([early, packets]), programme, seconds, bytes })
        early = programme ? Buffer.alloc(0) : Buffer.concat([early, packets])
      }
      if (early.length > mostBytesWithoutTables) throw new StreamRefused('codec', 'the stream names no tracks')
      this.#tellChange()
      while (bytes - this.#sent.bytes > mostWaitingBytes) await this.#change.promise
    }
  }

  /** Players wait for all that tables name. None until it is clear what comes. */
  #programmeSent(): Programme | null {
    const { programme, seconds } = this.reader
    if (!programme) return null
    const announced = this.#announced
    if (programme !== announced.programme) this.#announced = { programme, atSeconds: seconds, sent: null }
    const { atSeconds, sent } = this.#announced
    const streams = programme.streams.filter((stream) => stream.kind === 'subtitle' || this.reader.hasSent(stream))
    if (streams.length === sent?.streams.length) return sent
    const isAll = streams.length === programme.streams.length
    if (!isAll && !sent && seconds - atSeconds < mostSilentSeconds) return null
    return (this.#announced.sent = isAll ? programme : { ...programme, streams })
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
