import { StreamError, streamFailure } from '../../core/errors/stream_failure.ts'
import { within } from '../../core/state/within.ts'
import { hasUnknownPictures, TransportStreamReader, type ElementaryStream, type Programme } from './transport_stream.ts'

interface Piece {
  readonly packets: Buffer
  /** None before the first. */
  readonly programme: Programme | null
  /** Stream time at the end of the piece. */
  readonly seconds: number
  /** How many bytes the stream had there. */
  readonly bytes: number
}

/** So much may wait for the player before the provider has to. */
const mostWaitingBytes = 24 * 1024 * 1024
const mostEarlyBytes = 8 * 1024 * 1024
const mostPieceBytes = 64 * 1024
/** Longer than any stream of a programme pauses. */
const mostUnclearSeconds = 2
const mostKeptBytes = 32 * 1024 * 1024

/**
 * A transport stream as the provider sends it, over one connection, however often a player or a decoder starts anew:
 * what was sent last is kept for them.
 */
export class LiveStream {
  /** How much of what was sent stays here for the next reader. */
  keptSeconds = 0
  /** How long readers have waited for the provider. */
  waitedMs = 0
  readonly reader = new TransportStreamReader()
  /** The first was sent, and only tells where the others begin. */
  readonly #pieces: Piece[] = [{ packets: Buffer.alloc(0), programme: null, seconds: 0, bytes: 0 }]
  /** The place in `#pieces` of what is sent next. */
  #next = 1
  /** Stream time at which the present reader began. */
  #readFrom = 0
  /** The programme without what the tables name and nobody sends. */
  #programme: Programme | null = null
  #unclearSince: number | null = null
  #bytes = 0
  /** What came before the programme was clear. */
  #early: Buffer[] = []
  #earlyBytes = 0
  #end: { failure?: unknown } | null = null
  #change = Promise.withResolvers<void>()

  constructor(body: AsyncIterable<Uint8Array>) {
    this.#receive(body).then(
      () => this.#finish({}),
      (failure: unknown) => this.#finish({ failure }),
    )
  }

  /** Leaves out the beginning, as far as that comes in time. Gives how much it was. */
  async leaveOut(seconds: number, withinMs: number): Promise<number> {
    const until = performance.now() + withinMs
    for (;;) {
      const piece = await within(until - performance.now(), this.#peek())
      if (!piece || piece.seconds > seconds) return this.#sent.seconds
      this.#pieces.shift()
      this.#tellChange()
    }
  }

  /** The next reader begins where the player of the present one is: after so many seconds of what it got. */
  goBackTo(playedSeconds: number) {
    while (this.#next > 1 && this.#sent.seconds > this.#readFrom + playedSeconds) this.#next--
  }

  /** The stream has ended, and all of it has been sent. */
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
      const waitsSince = performance.now()
      await this.#change.promise
      this.waitedMs += performance.now() - waitsSince
    }
    return this.#pieces[this.#next]!
  }

  async #receive(body: AsyncIterable<Uint8Array>) {
    for await (const chunk of body) {
      for (let at = 0; at < chunk.length; at += mostPieceBytes) {
        this.#add(this.reader.read(chunk.subarray(at, at + mostPieceBytes)))
      }
      if (this.#earlyBytes > mostEarlyBytes)
        throw new StreamError(streamFailure('codec', 'the stream names no tracks that it has'))
      this.#tellChange()
      while (this.#bytes - this.#sent.bytes > mostWaitingBytes) await this.#change.promise
    }
    this.#add(this.reader.end())
  }

  #add(packets: Buffer) {
    const programme = this.#findProgramme()
    this.#bytes += packets.length
    this.#earlyBytes = programme ? 0 : this.#earlyBytes + packets.length
    this.#early.push(packets)
    if (!programme) return
    const { seconds } = this.reader
    this.#pieces.push({ packets: Buffer.concat(this.#early), programme, seconds, bytes: this.#bytes })
    this.#early = []
  }

  /** Players wait for all that tables name. None until it is clear what comes. */
  #findProgramme(): Programme | null {
    const { programme, seconds } = this.reader
    if (!programme) return null
    const streams = programme.streams.filter((stream) => stream.kind === 'subtitle' || this.reader.hasSent(stream))
    if (this.#programme && areAlike(this.#programme.streams, streams)) return this.#programme
    const isClear = streams.length === programme.streams.length && !streams.some(hasUnknownPictures)
    this.#unclearSince ??= seconds
    if (!isClear && seconds - this.#unclearSince < mostUnclearSeconds) return null
    this.#unclearSince = null
    return (this.#programme = { ...programme, streams })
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

const areAlike = (some: readonly ElementaryStream[], others: readonly ElementaryStream[]) =>
  some.length === others.length &&
  some.every(
    ({ entry, isInterlaced = false }, i) =>
      entry === others[i]!.entry && isInterlaced === (others[i]!.isInterlaced ?? false),
  )
