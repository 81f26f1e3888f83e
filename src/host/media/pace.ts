import type { StreamPart } from './media_content.ts'

const longEnoughMs = 10_000

/** Tells whether a stream is made more slowly than it plays. Pauses of its reader and of the provider don't count. */
export class Pace {
  #first: { atMs: number; seconds: number; waitedMs: number } | null = null
  #pausedMs = 0
  #pausedAt = 0

  /** For the next part, which ends at this second of the stream. */
  isTooSlow({ seconds, waitedMs = 0 }: Pick<StreamPart, 'seconds' | 'waitedMs'>): boolean {
    this.#pausedAt = performance.now()
    this.#first ??= { atMs: this.#pausedAt, seconds, waitedMs }
    const workedMs = this.#pausedAt - this.#first.atMs - this.#pausedMs - (waitedMs - this.#first.waitedMs)
    // Live streams come as fast as they play, but for some delay.
    return workedMs > longEnoughMs && (seconds - this.#first.seconds) * 1000 < 0.85 * workedMs
  }

  /** The reader wants more. */
  goOn() {
    this.#pausedMs += performance.now() - this.#pausedAt
  }
}
