const secondChanceMs = 1000
const firstWaitMs = 4000
const longestWaitMs = 300_000
const steadyMs = 30_000

/** When a failed preview is opened again: once at once, then ever more seldom, for as long as it is wanted. */
export class PreviewRetries {
  #failures = 0
  /** Since the last failure. */
  #playsSince: number | null = null

  /** The user asks for the channel. */
  startOver() {
    this.#failures = 0
    this.#playsSince = null
  }

  notePlaying() {
    this.#playsSince ??= performance.now()
  }

  /** The first try is silent where a stream broke off. */
  next(): { delayMs: number; isSilent: boolean } {
    const hasPlayed = this.#playsSince !== null
    if (hasPlayed && performance.now() - this.#playsSince! >= steadyMs) this.#failures = 0
    this.#playsSince = null
    const failures = this.#failures++
    if (failures === 0 && hasPlayed) return { delayMs: secondChanceMs, isSilent: true }
    return { delayMs: Math.min(firstWaitMs * 2 ** failures, longestWaitMs), isSilent: false }
  }
}
