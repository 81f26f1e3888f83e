const secondChanceMs = 1000
const firstWaitMs = 4000
const longestWaitMs = 300_000
const steadyMs = 10_000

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

  /** The first try is silent where a stream broke off, or is refused for a reason that may pass. */
  next(mayPass: boolean): { delayMs: number; isSilent: boolean } {
    const hasPlayed = this.#playsSince !== null
    if (hasPlayed && performance.now() - this.#playsSince! >= steadyMs) this.#failures = 0
    this.#playsSince = null
    const failures = this.#failures++
    if (failures === 0 && (hasPlayed || mayPass)) return { delayMs: secondChanceMs, isSilent: true }
    return { delayMs: Math.min(firstWaitMs * 2 ** failures, longestWaitMs), isSilent: false }
  }
}
