const secondChanceMs = 1000
const firstWaitMs = 4000
const longestWaitMs = 300_000
const steadyMs = 10_000

/** Decides how soon a failed preview is opened again: after longer and longer waits, for as long as it is wanted. */
export class PreviewRetries {
  #failures = 0
  /** When the picture first played after the last failure, by `performance.now()`. */
  #playsSince: number | null = null

  /** Called when the user asks for a channel. */
  startOver() {
    this.#failures = 0
    this.#playsSince = null
  }

  notePlaying() {
    this.#playsSince ??= performance.now()
  }

  /**
   * When to open the preview again, and whether to do so without showing the failure. The first try is quick and silent
   * if the stream has played, or if the provider may accept it soon.
   */
  next(mayPass: boolean): { delayMs: number; isSilent: boolean } {
    const hasPlayed = this.#playsSince !== null
    if (hasPlayed && performance.now() - this.#playsSince! >= steadyMs) this.#failures = 0
    this.#playsSince = null
    const failures = this.#failures++
    if (failures === 0 && (hasPlayed || mayPass)) return { delayMs: secondChanceMs, isSilent: true }
    return { delayMs: Math.min(firstWaitMs * 2 ** failures, longestWaitMs), isSilent: false }
  }
}
