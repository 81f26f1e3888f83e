const steadyMs = 15_000
const frozenMs = 15_000
const pauseMs = 3000

/** Notices a picture that stands still while the sound goes on, for engines that count their frames. */
export class FrozenPictureCheck {
  #video: Counter | null = null
  #audio: Counter | null = null
  /** Since when the picture has moved without a pause. */
  #movesSince = 0
  #wasSteady = false
  #isExpected = false
  #wasBuffering = false

  /**
   * Forgets the frames counted so far. Called after all that makes the counters stand still or jump, such as a seek.
   */
  startOver() {
    this.#video = this.#audio = null
    this.#wasSteady = false
  }

  /** Called with true when a frozen stream is opened again. A picture that never moves then counts as frozen, too. */
  expectFrozen(expected: boolean) {
    this.#isExpected = expected
    this.startOver()
  }

  noteFrames(video: number | null, audio: number | null) {
    const now = performance.now()
    if (video === null || audio === null) return this.startOver()
    if (video < (this.#video?.count ?? 0) || audio < (this.#audio?.count ?? 0)) this.startOver()
    if (!this.#video || (video > this.#video.count && now - this.#video.movedAt > pauseMs)) {
      this.#movesSince = now
      this.#wasSteady = false
    } else if (video > this.#video.count && now - this.#movesSince >= steadyMs) {
      this.#wasSteady = true
    }
    this.#video = moved(this.#video, video, now)
    this.#audio = moved(this.#audio, audio, now)
  }

  isFrozen(isBuffering: boolean): boolean {
    if (isBuffering !== this.#wasBuffering) {
      this.#wasBuffering = isBuffering
      this.startOver()
    }
    if (isBuffering || !this.#video || !this.#audio || !(this.#wasSteady || this.#isExpected)) return false
    const now = performance.now()
    return now - this.#video.movedAt >= frozenMs && now - this.#audio.movedAt <= pauseMs
  }
}

interface Counter {
  readonly count: number
  readonly movedAt: number
}

const moved = (before: Counter | null, count: number, now: number): Counter =>
  before?.count === count ? before : { count, movedAt: now }
