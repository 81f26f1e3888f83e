const fastDelaysMs = [1000, 2000, 4000, 8000, 16_000]
const slowDelayMs = 30_000
const sustainedMs = 30_000

export interface NextTry {
  readonly attempt: number
  readonly delayMs: number
  readonly slow: boolean
  /** The fast tries have just failed. */
  readonly isFirstSlow: boolean
}

/** How often and how soon a failed stream is tried again: five times ever later, then every 30 seconds. */
export class ReconnectCascade {
  #failures = 0
  #failedAt = 0

  /** The stream has failed, and hasn't played for long since. */
  get isRunning() {
    return this.#failures > 0
  }

  startOver() {
    this.#failures = 0
  }

  noteTrouble() {
    this.#failedAt = performance.now()
  }

  /** The stream plays. True after a while of that: the next failure begins with short waits again. */
  settle(): boolean {
    const isSustained = performance.now() - this.#failedAt >= sustainedMs
    if (isSustained) this.#failures = 0
    return isSustained
  }

  /** None when it is time to give up, which a stream without an end never is. */
  next(isFinite: boolean): NextTry | null {
    this.noteTrouble()
    const delayMs = fastDelaysMs[this.#failures++]
    if (delayMs !== undefined) return { attempt: this.#failures, delayMs, slow: false, isFirstSlow: false }
    const { length: attempt } = fastDelaysMs
    return isFinite ? null : { attempt, delayMs: slowDelayMs, slow: true, isFirstSlow: this.#failures === attempt + 1 }
  }
}
