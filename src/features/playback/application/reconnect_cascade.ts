import { noError, type PlayerError } from './player_error.ts'

const fastDelaysMs = [1000, 2000, 4000, 8000, 16_000]
const slowDelayMs = 30_000
const sustainedMs = 30_000

export interface NextTry {
  readonly attempt: number
  readonly delayMs: number
  readonly slow: boolean
}

/** How often and how soon a failed stream is tried again: five times ever later, then every 30 seconds. */
export class ReconnectCascade {
  #failures = 0
  #isSlow = false
  #failedAt = 0
  /** What the slow tries fail with. */
  lastError: PlayerError = noError

  /** The stream has failed, and hasn't played for long since. */
  get isRunning() {
    return this.#failures > 0
  }

  get isSlow() {
    return this.#isSlow
  }

  startOver() {
    this.#failures = 0
    this.notePlaying()
  }

  /** The slow tries are over; the next failure still counts on, unless the stream plays for a while. */
  notePlaying() {
    this.#isSlow = false
    this.lastError = noError
  }

  noteTrouble() {
    this.#failedAt = performance.now()
  }

  /** The stream plays: after a while of that, the next failure begins with short waits again. */
  settle() {
    if (performance.now() - this.#failedAt >= sustainedMs) this.#failures = 0
  }

  /** None when it is time to give up, which a stream without an end never is. */
  next(error: PlayerError, isFinite: boolean): NextTry | null {
    this.noteTrouble()
    const delayMs = fastDelaysMs[this.#failures++]
    if (delayMs !== undefined) return { attempt: this.#failures, delayMs, slow: false }
    if (isFinite) return null
    this.#isSlow = true
    this.lastError = error
    return { attempt: fastDelaysMs.length, delayMs: slowDelayMs, slow: true }
  }
}
