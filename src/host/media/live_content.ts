import { StreamError, streamFailure } from '../../core/errors/stream_failure.ts'
import type { MediaEvent } from '../../platform/contracts.ts'
import { isFfmpegInstalled, type Conversion } from './ffmpeg.ts'
import { LiveStream } from './live_stream.ts'
import {
  convertedStream,
  type Choice,
  type MediaContent,
  type SessionContext,
  type StreamPart,
} from './media_content.ts'
import type { Programme } from './programme_tables.ts'
import { TeletextEnds } from './teletext.ts'
import { conversionOf, dropUnplayable, needsFfmpeg, planTracks, type TrackPlan } from './track_plan.ts'
import { noTracks, tracksOfStream, type Tracks } from './tracks.ts'
import { StreamFilter } from './transport_stream.ts'

/**
 * How many seconds of a stream ffmpeg may take without giving anything. It waits until it has seen all tracks, and a
 * key frame if it decodes the picture.
 */
const mostVainSeconds = { copied: 8, decoded: 20 }

/**
 * How many seconds that the user has already seen are sent again. A player begins with the next key frame, and without
 * these seconds it might skip something new.
 */
const pictureSeconds = 2
/** How long the user waits at most while what he has seen is left out. After that, he sees the rest of it again. */
const leavesOutForMs = 5000

/** A live transport stream: the browser gets the chosen tracks, through ffmpeg where it can't decode them. */
export class LiveContent implements MediaContent {
  readonly #context: SessionContext
  readonly #live: LiveStream
  readonly #isJoined: boolean
  /** How many seconds of the page's stream came from earlier programmes. */
  #joinedSeconds = 0
  #programme: Programme | null = null
  #tracks: Tracks = noTracks
  #leftOutSeconds = 0

  /**
   * `isJoined`: everything goes through ffmpeg, so the page gets one stream even if codecs change, as around each
   * advertisement. Otherwise the page asks for a new stream after each change.
   */
  constructor(context: SessionContext, body: AsyncIterable<Uint8Array>, { isJoined = false } = {}) {
    this.#context = context
    this.#isJoined = isJoined
    this.#live = new LiveStream(body)
    // Keeps as much as the player may have ahead, since another track or a conversion begins where the player is.
    this.#live.keptSeconds = context.request.bufferSeconds + mostVainSeconds.copied
  }

  async examine() {
    const { seenSeconds = 0 } = this.#context.request
    if (seenSeconds > 0) this.#leftOutSeconds = await this.#live.leaveOut(seenSeconds - pictureSeconds, leavesOutForMs)
    await this.#nextProgramme()
  }

  present(choice: Choice) {
    const leftOutSeconds = this.#leftOutSeconds
    const tracks = planTracks(this.#tracks.list, choice)
    return { form: 'transportStream' as const, durationSeconds: null, leftOutSeconds, ...tracks }
  }

  async *stream(choice: Choice, signal: AbortSignal): AsyncGenerator<StreamPart> {
    this.#joinedSeconds = 0
    for (;;) {
      let reached = this.#joinedSeconds
      for await (const part of this.#sendProgramme(choice, signal)) {
        reached = this.#joinedSeconds + part.seconds
        yield { ...part, seconds: reached }
      }
      if (!this.#isJoined || signal.aborted) return
      const before = this.present(choice)
      if (!(await this.#nextProgramme()) || !canJoin(before, this.present(choice))) return
      this.#joinedSeconds = reached
    }
  }

  /** Sends the chosen tracks of the present programme, until another one follows with other tracks or codecs. */
  async *#sendProgramme(choice: Choice, signal: AbortSignal): AsyncGenerator<StreamPart> {
    const programme = await this.#nextProgramme()
    if (!programme) return
    const { tell, request } = this.#context
    const plan = await dropUnplayable(planTracks(this.#tracks.list, choice), request.decodes, tell)
    const chosen = this.#chosenParts(programme, plan, signal)
    const isRefused = choice.isRefused && (await isFfmpegInstalled())
    if (!this.#isJoined && !isRefused && !needsFfmpeg(plan, request.decodes)) return yield* chosen

    const subtitles = programme.streams.find((_, i) => this.#tracks.list[i] === plan.subtitle)
    const teletextPage = subtitles?.page
    const conversion = conversionOf(plan, request.decodes, { areAlone: true, isRefused, teletextPage })
    if (this.#isJoined && conversion.audio) conversion.audio.copies = false
    const teletext = conversion.subtitle?.teletextPage ? new TeletextEnds(subtitles!, programme.clockPid, tell) : null
    yield* this.#convert(chosen, conversion, teletext, signal)
  }

  /** Sends the programme's parts through ffmpeg. `teletext` is null unless it has the chosen subtitles. */
  async *#convert(
    chosen: AsyncIterable<StreamPart>,
    conversion: Omit<Conversion, 'input'>,
    teletext: TeletextEnds | null,
    signal: AbortSignal,
  ): AsyncGenerator<StreamPart> {
    const mostVain = conversion.video?.copies ? mostVainSeconds.copied : mostVainSeconds.decoded
    const isFirst = this.#joinedSeconds === 0
    const hear = (event: MediaEvent) => {
      // Tells only the first start: the page counts times from the beginning of its stream, through all programmes.
      if (isFirst || event.type !== 'start') (teletext ?? this.#context).tell(event)
    }
    let hasBegun = false
    let isInVain = false
    async function* input() {
      for await (const { bytes, seconds } of chosen) {
        isInVain = !hasBegun && seconds > mostVain
        if (isInVain) return
        teletext?.read(bytes)
        yield bytes
      }
    }
    try {
      const parts = convertedStream({ ...conversion, input: input() }, hear, signal, () => this.#live.waitedMs)
      for await (const part of parts) {
        // Gives up, since ffmpeg would wait for ever for a track that it can't read.
        if (isInVain) throw new StreamError(streamFailure('decode', 'ffmpeg finds nothing in one of the tracks'))
        hasBegun = true
        yield part
      }
    } catch (error) {
      // Ignores ffmpeg's failure at the stream's end: ffmpeg fails if no picture has come by then, and `isOver` tells
      // why the stream ended.
      if (!this.#live.isRead) throw error
    }
  }

  async isOver() {
    return (await this.#live.nextProgramme()) === null
  }

  goBackTo(playedSeconds: number) {
    this.#live.goBackTo(playedSeconds - this.#joinedSeconds)
  }

  async serve(): Promise<void> {
    throw new Error('a live stream has no other form')
  }

  bitrates() {
    return this.#programme ? tracksOfStream(this.#programme, this.#live.reader).bitrates : {}
  }

  /**
   * The programme that comes next. If it is a new one, the page is told its tracks: providers change them and their
   * codecs in the middle of a stream.
   */
  async #nextProgramme(): Promise<Programme | null> {
    const programme = await this.#live.nextProgramme()
    if (!programme || programme === this.#programme) return programme
    this.#programme = programme
    this.#tracks = tracksOfStream(programme, this.#live.reader)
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

/**
 * Whether the page's stream can go on with other tracks. A player waits for each kind of track with which it has begun,
 * and subtitles are counted from the beginning of their own stream.
 */
const canJoin = (before: TrackPlan, after: TrackPlan) =>
  !before.video === !after.video && !before.audio === !after.audio && !before.subtitle && !after.subtitle
