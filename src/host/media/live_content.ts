import { LiveStream } from './live_stream.ts'
import {
  convertedStream,
  type Choice,
  type MediaContent,
  type SessionContext,
  type StreamPart,
} from './media_content.ts'
import { conversionOf, dropUnplayable, needsFfmpeg, planTracks, type TrackPlan } from './track_plan.ts'
import { noTracks, tracksOfStream, type Tracks } from './tracks.ts'
import { StreamFilter, type Programme } from './transport_stream.ts'

/** A live transport stream: the browser gets the chosen tracks, through ffmpeg where it can't decode them. */
export class LiveContent implements MediaContent {
  readonly #context: SessionContext
  readonly #live: LiveStream
  #programme: Programme | null = null
  #tracks: Tracks = noTracks

  constructor(context: SessionContext, body: AsyncIterable<Uint8Array>) {
    this.#context = context
    this.#live = new LiveStream(body)
  }

  async examine() {
    await this.#nextProgramme()
  }

  present(choice: Choice) {
    return { form: 'transportStream' as const, durationSeconds: null, ...planTracks(this.#tracks.list, choice) }
  }

  async *stream(choice: Choice, signal: AbortSignal): AsyncGenerator<StreamPart> {
    const programme = await this.#nextProgramme()
    if (!programme) return
    const { tell, request } = this.#context
    const plan = await dropUnplayable(planTracks(this.#tracks.list, choice), request.decodes, tell)
    const chosen = this.#chosenParts(programme, plan, signal)
    if (!needsFfmpeg(plan, request.decodes)) return yield* chosen
    const conversion = conversionOf(plan, request.decodes, { areAlone: true })
    try {
      yield* convertedStream({ ...conversion, input: bytesOf(chosen) }, tell, signal)
    } catch (error) {
      // Of a stream that ends before its first picture ffmpeg makes nothing. Why it ended is what matters: `isOver` tells.
      if (!this.#live.isRead) throw error
    }
  }

  async isOver() {
    return (await this.#live.nextProgramme()) === null
  }

  goBackTo(playedSeconds: number) {
    this.#live.goBackTo(playedSeconds)
  }

  async serve(): Promise<void> {
    throw new Error('a live stream has no other form')
  }

  bitrates() {
    return this.#programme ? tracksOfStream(this.#programme, this.#live.reader).bitrates : {}
  }

  /** Providers change tracks and codecs in the middle of a stream. */
  async #nextProgramme(): Promise<Programme | null> {
    const programme = await this.#live.nextProgramme()
    if (!programme || programme === this.#programme) return programme
    this.#programme = programme
    this.#tracks = tracksOfStream(programme, this.#live.reader)
    // Another track goes on from what was sent already.
    const hasChoice = this.#tracks.list.filter(({ kind }) => kind !== 'video').length > 1
    this.#live.keptSeconds = hasChoice ? this.#context.request.bufferSeconds + 5 : 0
    this.#context.tell({ type: 'tracks', tracks: [...this.#tracks.list] })
    return programme
  }

  async *#chosenParts(programme: Programme, plan: TrackPlan, signal: AbortSignal): AsyncGenerator<StreamPart> {
    const chosen = [plan.video, plan.audio, plan.subtitle]
    const streams = programme.streams.filter((_, i) => chosen.includes(this.#tracks.list[i]!))
    const filter = new StreamFilter(programme, streams)
    yield { bytes: filter.tables, seconds: 0 }
    let start: number | null = null
    for await (const { packets, seconds } of this.#live.read(programme, signal)) {
      start ??= seconds
      yield { bytes: filter.pass(packets), seconds: seconds - start }
    }
  }
}

async function* bytesOf(parts: AsyncIterable<StreamPart>) {
  for await (const { bytes } of parts) yield bytes
}
