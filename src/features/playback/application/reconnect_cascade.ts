const fastDelaysMs = [1000, 2000, 4000, 8000, 16_000]
const slowDelayMs = 30_000
const sustainedMs = 30_000

export interface NextTry {
  readonly attempt: number
  readonly delayMs: number
  readonly slow: boolean
  /** Whether the last of the fast tries has just failed. */
  readonly isFirstSlow: boolean
}

/** Decides how soon a failed stream is tried again: five times after longer and longer waits, then every 30 seconds. */
export class ReconnectCascade {
  #failures = 0
  #failedAt = 0

  /** Whether the stream has failed, and hasn't played for long since. */
  get isRunning() {
    return this.#failures > 0
  }

  startOver() {
    this.#failures = 0
  }

  noteTrouble() {
    this.#failedAt = performance.now()
  }

  /** Called while the stream plays. True once it has played for long: then the waits become short again. */
  settle(): boolean {
    const isSustained = performance.now() - this.#failedAt >= sustainedMs
    if (isSustained) this.#failures = 0
    return isSustained
  }

  /** The next try, or null when it is time to give up. A stream without an end is never given up. */
  next(isFinite: boolean): NextTry | null {
    this.noteTrouble()
    const delayMs = fastDelaysMs[this.#failures++]
    if (delayMs !== undefined) return { attempt: this.#failures, delayMs, slow: false, isFirstSlow: false }
    const { length: attempt } = fastDelaysMs
    return isFinite ? null : { attempt, delayMs: slowDelayMs, slow: true, isFirstSlow: this.#failures === attempt + 1 }
  }
}
