import type { PlaybackStats, PlayerEngine } from '../player_engine.ts'
import { FrozenPictureCheck } from './frozen_picture.ts'

/** How long the first picture may take after the provider's answer. */
export const pictureSeconds = 2
const stalledAfterMs = 2000
const jumpMs = 2000

/**
 * `stalled`: nothing moves, which may pass. `lost`: nothing has moved for so long that the stream counts as broken.
 * `frozen`: there is sound, but no new picture.
 */
export type Trouble = 'stalled' | 'lost' | 'frozen'

/** Tells whether playback moves, by its position and by the frames of engines that count them. */
export class PlaybackProgress {
  readonly frozen = new FrozenPictureCheck()
  #positionMs = 0
  #movedAt = performance.now()
  #videoFrames: number | null = null
  #audioFrames: number | null = null
  /** How much has played since the source was opened, or since the last pause. */
  playedMs = 0
  /**
   * True after the engine has reported the end of a live stream that still played. Then only new frames and positions
   * prove that it goes on.
   */
  isEndSuspected = false

  get positionMs() {
    return this.#positionMs
  }

  /** When the picture last moved; by `performance.now()`. */
  get movedAt() {
    return this.#movedAt
  }

  startAt(positionMs: number) {
    this.#positionMs = positionMs
    this.#movedAt = performance.now()
    this.playedMs = 0
    this.isEndSuspected = false
  }

  /** Called at the end of a pause. */
  goOn() {
    this.frozen.expectFrozen(false)
    this.startAt(this.#positionMs)
  }

  /** Notes the position. True if playback has reached it by itself, not by a jump. */
  notePosition(positionMs: number): boolean {
    const step = positionMs - this.#positionMs
    if (step === 0) return false
    this.#positionMs = positionMs
    this.#movedAt = performance.now()
    const isJump = Math.abs(step) > jumpMs
    if (isJump) this.frozen.startOver()
    else this.playedMs += step
    return step > 0 && !isJump
  }

  /** True if frames have been shown or heard since the last call. */
  noteStats({ renderedFrames, renderedAudioFrames, framesPerSecond, videoBitrateKbps }: PlaybackStats): boolean {
    this.frozen.noteFrames(renderedFrames, renderedAudioFrames)
    if (renderedFrames === null && renderedAudioFrames === null) {
      if (!this.isEndSuspected && (framesPerSecond || videoBitrateKbps)) this.#movedAt = performance.now()
      return false
    }
    const hasGrown = grew(this.#videoFrames, renderedFrames) || grew(this.#audioFrames, renderedAudioFrames)
    // A smaller number counts as movement, too: the decoder has started anew, and its counter with it.
    if (renderedFrames !== this.#videoFrames || renderedAudioFrames !== this.#audioFrames) {
      this.#movedAt = performance.now()
    }
    this.#videoFrames = renderedFrames
    this.#audioFrames = renderedAudioFrames
    return hasGrown
  }

  /**
   * What is wrong, or null. Called every second while the engine should play. After `patienceSeconds` without movement
   * the stream counts as lost.
   */
  trouble({ buffering }: Pick<PlayerEngine, 'buffering'>, patienceSeconds: number): Trouble | null {
    if (this.frozen.isFrozen(buffering)) return 'frozen'
    const stillMs = performance.now() - this.#movedAt
    if (stillMs >= patienceSeconds * 1000) return 'lost'
    return stillMs >= stalledAfterMs ? 'stalled' : null
  }
}

const grew = (before: number | null, now: number | null) => before !== null && now !== null && now > before
