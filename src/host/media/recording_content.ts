import { createReadStream } from 'node:fs'
import { open } from 'node:fs/promises'
import type { MediaEvent } from '../../platform/contracts.ts'
import { LiveContent } from './live_content.ts'
import type { Choice, MediaContent, SessionContext, StreamPart } from './media_content.ts'
import { RecordingTimeline } from './recording_timeline.ts'

/** Reading begins this long before the wanted place: the player needs a key frame, and these are seconds apart. */
const leadSeconds = 5

/**
 * A recorded channel. It is played like the live channel, so that gaps and jumps of its clock do no harm. But it has an
 * end, and plays from any place.
 */
export class RecordingContent implements MediaContent {
  readonly #context: SessionContext
  readonly #path: string
  readonly #timeline: RecordingTimeline
  #live!: LiveContent
  #reading = new AbortController()
  #choice: Choice | null = null
  /** Where in the recording the next stream begins. */
  #seconds = 0
  /** How far the recording is ahead of the clock by which ffmpeg counts. */
  #aheadSeconds = 0

  private constructor(context: SessionContext, path: string, timeline: RecordingTimeline) {
    this.#context = context
    this.#path = path
    this.#timeline = timeline
  }

  /** Opens a recording. Null if the file isn't a transport stream whose length can be found. */
  static async open(context: SessionContext, path: string, size: number): Promise<RecordingContent | null> {
    await using file = await open(path)
    const timeline = await RecordingTimeline.read(file, size)
    return timeline && new RecordingContent(context, path, timeline)
  }

  async examine() {
    await this.#readFrom(0)
  }

  present(choice: Choice) {
    return { ...this.#live.present(choice), durationSeconds: this.#timeline.seconds }
  }

  async *stream(choice: Choice, signal: AbortSignal): AsyncGenerator<StreamPart> {
    // If the same `choice` comes again, the codecs have changed, and a new player goes on with the rest.
    if (choice !== this.#choice && (this.#choice || choice.atSeconds > 0)) await this.#readFrom(choice.atSeconds)
    this.#choice = choice
    const from = this.#seconds
    this.#context.tell({ type: 'start', seconds: from })
    for await (const part of this.#live.stream(choice, signal)) {
      this.#seconds = from + part.seconds
      yield part
    }
  }

  isOver() {
    return this.#live.isOver()
  }

  goBackTo() {}

  async serve(): Promise<void> {
    throw new Error('a recording has no other form')
  }

  bitrates() {
    return this.#live.bitrates()
  }

  async #readFrom(atSeconds: number) {
    this.#reading.abort()
    this.#reading = new AbortController()
    const { byte, seconds } = this.#timeline.placeBefore(atSeconds - leadSeconds)
    const signal = AbortSignal.any([this.#context.signal, this.#reading.signal])
    const live = new LiveContent(
      { ...this.#context, signal, tell: (event) => this.#tell(event) },
      createReadStream(this.#path, { start: byte, signal }),
    )
    await live.examine()
    this.#live = live
    this.#seconds = seconds
  }

  /** Passes on an event. ffmpeg gives times of the channel's clock, which become times of the recording. */
  #tell(event: MediaEvent) {
    const { tell } = this.#context
    if (event.type === 'start') {
      this.#aheadSeconds = this.#seconds - event.seconds
      tell({ ...event, seconds: this.#seconds })
    } else if (event.type === 'subtitle') {
      const [fromSeconds, toSeconds] = [event.fromSeconds, event.toSeconds].map((at) => at + this.#aheadSeconds)
      tell({ ...event, fromSeconds: fromSeconds!, toSeconds: toSeconds! })
    } else tell(event)
  }
}
