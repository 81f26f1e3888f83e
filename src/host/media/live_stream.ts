import { StreamError, streamFailure } from '../../core/errors/stream_failure.ts'
import { within } from '../../core/state/within.ts'
import type { ElementaryStream, Programme } from './programme_tables.ts'
import { awaitsKeyFrame, TransportStreamReader } from './transport_stream.ts'

interface Piece {
  readonly packets: Buffer
  /** The programme that the piece belongs to, or null before the first one. */
  readonly programme: Programme | null
  /** Stream time at the end of the piece. */
  readonly seconds: number
  /** The length of the stream in bytes, from its beginning to the end of this piece. */
  readonly bytes: number
}

/** How much of the stream may wait for the player. Beyond that, nothing more is read from the provider. */
const mostWaitingBytes = 24 * 1024 * 1024
const mostEarlyBytes = 8 * 1024 * 1024
const mostPieceBytes = 64 * 1024
/** How long we wait for a track that the tables name. Tracks that are really sent pause for less. */
const mostUnclearSeconds = 2
const mostKeptBytes = 32 * 1024 * 1024
/** How long the provider's speed is measured each time. */
const speedMs = 600
/** How much faster than it plays a stream must come, for the user to wait while its beginning is left out. */
const leastSpeed = 2

/**
 * A transport stream as the provider sends it, over one connection. The last part is kept, so that a player or decoder
 * can start anew without another connection.
 */
export class LiveStream {
  /** How much of what was sent stays here, for a player or decoder that starts anew. */
  keptSeconds = 0
  /** How long players and decoders have waited for the provider. */
  waitedMs = 0
  readonly reader = new TransportStreamReader()
  /** The kept pieces. The first one was sent already, and only tells where the others begin. */
  readonly #pieces: Piece[] = [{ packets: Buffer.alloc(0), programme: null, seconds: 0, bytes: 0 }]
  /** The index in `#pieces` of the piece that is sent next. */
  #next = 1
  /** The stream time at which the present reader began. */
  #readFrom = 0
  /** The present programme, without tracks that its tables name and nobody sends. */
  #programme: Programme | null = null
  #unclearSince: number | null = null
  #bytes = 0
  /** The packets that came before the programme and its tracks were known. */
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

  /**
   * Leaves out the stream's first seconds, as far as they come within `withinMs`. Returns how many were left out. Stops
   * early if they come hardly faster than they play, since waiting would spare the user nothing.
   */
  async leaveOut(seconds: number, withinMs: number): Promise<number> {
    const startedAt = performance.now()
    let measured = { at: startedAt, seconds: 0, speed: 0 }
    for (;;) {
      const piece = await within(startedAt + withinMs - performance.now(), this.#peek())
      if (!piece || piece.seconds > seconds) return this.#sent.seconds
      this.#pieces.shift()
      this.#tellChange()
      const at = performance.now()
      if (at - measured.at < speedMs) continue
      const speed = ((piece.seconds - measured.seconds) * 1000) / (at - measured.at)
      // A new connection to a distant server is slow, too, but gets faster all the time, or sends next to nothing.
      const isSteady = speed > 0.5 && speed < 1.2 * measured.speed
      if (isSteady && speed < leastSpeed) return piece.seconds
      measured = { at, seconds: piece.seconds, speed }
    }
  }

  /** Lets the next reader begin `playedSeconds` after the beginning of the present one, where its player is. */
  goBackTo(playedSeconds: number) {
    while (this.#next > 1 && this.#sent.seconds > this.#readFrom + playedSeconds) this.#next--
  }

  /** Whether the stream has ended, and all of it has been sent. */
  get isRead(): boolean {
    return this.#end !== null && this.#next === this.#pieces.length
  }

  /** The programme of the next piece, or null at the stream's end. Fails with what broke the stream. */
  async nextProgramme(): Promise<Programme | null> {
    return (await this.#peek())?.programme ?? null
  }

  /** The pieces of this programme, as they come. Only one reader may read at a time. */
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

  /** The programme without tracks that never come, since players wait for all. Null until that is known. */
  #findProgramme(): Programme | null {
    const { programme, seconds } = this.reader
    if (!programme) return null
    const streams = programme.streams.filter((stream) => stream.kind === 'subtitle' || this.reader.hasSent(stream))
    if (this.#programme && areAlike(this.#programme.streams, streams)) return this.#programme
    const isClear = streams.length === programme.streams.length && !streams.some(awaitsKeyFrame)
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
