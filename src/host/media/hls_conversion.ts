import type { MediaEvent } from '../../platform/contracts.ts'
import { probe } from './ffmpeg.ts'
import { playlistFrom, playlistSeconds } from './hls_playlist.ts'
import { mostRefusedMs } from './hls_segments.ts'
import type { HlsSource } from './hls_source.ts'
import { convertedStream, type Choice, type SessionContext } from './media_content.ts'
import { conversionOf, dropUnplayable, planTracks } from './track_plan.ts'
import { tracksOfFile, type Tracks } from './tracks.ts'
import { TransportStreamReader } from './transport_stream.ts'

/** A film has ended if no more than this is missing: some lack their last segment. */
const mostMissingSeconds = 30

/**
 * Converts an HLS stream with ffmpeg, which reads the playlists itself, through our host. If the line is too slow for the
 * variant, ffmpeg's run is ended. The page then asks for the rest, and the next run goes on there with a lower variant.
 */
export class HlsConversion {
  /** Whether the last run has come to the stream's end. False if it was ended early, and the rest is still to come. */
  isOver = true
  readonly #context: SessionContext
  readonly #source: HlsSource
  #choice: Choice | null = null
  /** How far in the film ffmpeg is. */
  #reachedSeconds = 0
  /**
   * How often ffmpeg was started. Its requests hold this number, which tells them from those of the browser's library.
   */
  #runs = 0
  #stopping = new AbortController()
  /** Why ffmpeg's last request was refused, or null if it has got a segment since. */
  #refusal: unknown = null
  /** Ends the run if ffmpeg has got no segment for a while. */
  #refusing: NodeJS.Timeout | undefined
  /** A reader for each playlist that ffmpeg reads in this run. It makes the times of the segments continuous. */
  readonly #readers = new Map<string, TransportStreamReader>()

  constructor(context: SessionContext, source: HlsSource) {
    this.#context = context
    this.#source = source
  }

  /** Lets ffmpeg look for the tracks at the place where it will begin. Null if `stop` was called meanwhile. */
  async findTracks(choice: Choice, signal: AbortSignal): Promise<Tracks | null> {
    const { address } = this.#begin(choice)
    const look = async function* (running: AbortSignal) {
      yield await probe(address, running)
    }
    for await (const file of this.#run(look, signal)) return tracksOfFile(file)
    return null
  }

  stream(choice: Choice, tracks: Tracks, signal: AbortSignal) {
    return this.#run((running) => this.#convert(choice, tracks, running), signal)
  }

  /** Ends ffmpeg's run early. The page then asks for the rest, unless the provider has refused that. */
  stop() {
    this.#stopping.abort()
  }

  /** Notes whether ffmpeg has got a segment. It would skip refused segments for ever, so its run ends after a while. */
  noteAnswer(refusal: unknown) {
    this.#refusal = refusal
    if (refusal) {
      this.#refusing ??= setTimeout(() => this.stop(), mostRefusedMs(this.#source.current.list))
      return
    }
    clearTimeout(this.#refusing)
    this.#refusing = undefined
  }

  /** The reader for the segments of one playlist. `asked` is what ffmpeg's requests for them have as their `run`. */
  readerFor(asked: string): TransportStreamReader {
    const reader = this.#readers.get(asked) ?? new TransportStreamReader(null)
    this.#readers.set(asked, reader)
    return reader
  }

  /**
   * Does something with ffmpeg. If the provider refuses the segments, that refusal is thrown in place of ffmpeg's error:
   * ffmpeg only knows that something is missing.
   */
  async *#run<T>(work: (running: AbortSignal) => AsyncIterable<T>, signal: AbortSignal): AsyncGenerator<T> {
    const { signal: stopped } = (this.#stopping = new AbortController())
    this.#refusal = null
    let hasBegun = false
    try {
      for await (const part of work(AbortSignal.any([signal, stopped]))) {
        hasBegun = true
        yield part
      }
    } catch (error) {
      if (!stopped.aborted && !this.#refusal) throw error
    } finally {
      clearTimeout(this.#refusing)
      this.#refusing = undefined
    }
    const seconds = playlistSeconds(this.#source.current.list)
    const isAtEnd = hasBegun && seconds !== null && seconds - this.#reachedSeconds < mostMissingSeconds
    if (this.#refusal && !isAtEnd) throw this.#refusal
    this.isOver = !stopped.aborted
  }

  /** The address of the playlist for a new run, and how many seconds of the film are left out there. */
  #begin(choice: Choice) {
    const { place, list } = this.#source.current
    // After a choice by the user, another object comes. If it is the same, the last run was ended early, so this one
    // goes on where that was.
    if (choice !== this.#choice) this.#reachedSeconds = choice.atSeconds
    this.#choice = choice
    const seconds = playlistSeconds(list)
    // Leaves out nothing of a live stream. A film begins a second before its end at the latest, or nothing would come.
    const { leftOutSeconds } = playlistFrom(list, seconds === null ? 0 : Math.min(this.#reachedSeconds, seconds - 1))
    const query = `variant=${place}&from=${leftOutSeconds}&run=${++this.#runs}`
    return { address: `${this.#context.ownAddress}playlist.m3u8?${query}`, leftOutSeconds }
  }

  async *#convert(choice: Choice, tracks: Tracks, signal: AbortSignal) {
    const { request, tell } = this.#context
    const decodes = choice.isRefused ? [] : request.decodes
    const plan = await dropUnplayable(planTracks(tracks.list, choice), decodes, tell)
    const { address, leftOutSeconds: from } = this.#begin(choice)
    // Sound with a playlist of its own is cut into segments at other places than the picture, and ffmpeg counts from
    // whichever begins first.
    const sounds = this.#source.soundAddresses.flatMap((url) => this.#source.playlists.get(url) ?? [])
    const leftOutSeconds = Math.min(from, ...sounds.map((sound) => playlistFrom(sound, from).leftOutSeconds))
    this.#readers.clear()
    // Shortens the playlist in place of telling ffmpeg to jump. By jumping it would lose all pictures of MP4 segments,
    // and the continuous times of other segments.
    const conversion = { ...conversionOf(plan, decodes), input: { address, leftOutSeconds } }
    let startSeconds = 0
    const hear = (event: MediaEvent) => {
      if (event.type === 'start') startSeconds = event.seconds
      tell(event)
    }
    for await (const part of convertedStream(conversion, hear, signal, () => this.#source.waitedMs)) {
      this.#reachedSeconds = startSeconds + part.seconds
      yield part
    }
  }
}
