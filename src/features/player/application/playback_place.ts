import type { Container } from '../../../core/state/container.ts'
import type { PlaybackStats, PlayerEngine } from '../engine/player_engine.ts'
import type { NowPlaying } from './now_playing.ts'
import { PlaybackProgress } from './playback_progress.ts'
import { resumePosition, sourceTraits, startingLater, type PlaybackSource } from './playback_source.ts'
import { ResumeSeek } from './resume_seek.ts'
import { ViewingRecord } from './viewing_record.ts'

export interface OpenOptions {
  /** In place of the position that the source names. */
  readonly resumeAtMs?: number | null
  /** How long the source is, as far as known before it opens. */
  readonly durationHintMs?: number
}

/** How far a source is: there it goes on after a failure, and the next time. */
export class PlaybackPlace {
  readonly progress = new PlaybackProgress()
  readonly #resume: ResumeSeek
  readonly #record: ViewingRecord

  constructor(container: Container, now: NowPlaying, engine: () => PlayerEngine | null) {
    this.#resume = new ResumeSeek((positionMs) => engine()!.seek(positionMs))
    this.#record = new ViewingRecord(
      container,
      // Until the engine has gone to the target, its own position says nothing.
      () => this.#resume.targetMs ?? ('positionMs' in now.state ? (engine()?.positionMs ?? null) : null),
    )
  }

  start(source: PlaybackSource, { resumeAtMs, durationHintMs = 0 }: OpenOptions) {
    this.#record.start(source, durationHintMs)
    this.progress.startAt(0)
    this.#resume.start(resumeAtMs ?? resumePosition(source))
  }

  /** The same source is about to be loaded once more. */
  startAgainAt(positionMs: number | null) {
    this.#resume.start(positionMs)
  }

  stop() {
    this.#record.start(null, 0)
    this.#resume.clear()
  }

  sourceLoads() {
    this.progress.startAt(0)
    this.progress.frozen.startOver()
  }

  sourceOpened() {
    this.#resume.sourceOpened()
  }

  notePlaying({ positionMs, durationMs }: PlayerEngine) {
    this.#resume.notePlaying(positionMs, durationMs)
    this.#record.noteDuration(durationMs)
    this.#record.notePlaying()
  }

  notePosition(positionMs: number) {
    if (this.progress.notePosition(positionMs)) this.#record.noteProgress()
    this.#resume.notePosition(positionMs)
  }

  noteDuration(durationMs: number) {
    this.#resume.noteDuration(durationMs)
    this.#record.noteDuration(durationMs)
  }

  noteStats(stats: PlaybackStats) {
    if (this.progress.noteStats(stats)) this.#record.noteProgress()
  }

  save() {
    this.#record.save()
  }

  /** It plays no further for now. */
  flush() {
    this.#record.flush()
  }

  /** What to open to go on where the source is now. */
  rest(source: PlaybackSource): [PlaybackSource, { resumeAtMs: number | null; durationHintMs: number }] {
    const positionMs = this.#resume.targetMs ?? (sourceTraits(source).finite ? this.progress.positionMs : 0)
    const durationHintMs = this.#record.durationMs
    // Nobody can seek in a stream of unknown length. But an archive begins wherever it is asked to.
    if (source.kind === 'catchup' && durationHintMs === 0) {
      return [startingLater(source, positionMs), { resumeAtMs: null, durationHintMs }]
    }
    return [source, { resumeAtMs: positionMs || null, durationHintMs }]
  }
}
