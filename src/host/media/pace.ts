import type { StreamPart } from './media_content.ts'

const longEnoughMs = 5000
/** How far a conversion may fall behind. Live streams sometimes come late. */
const mostBehindMs = 1500

/** Tells whether a stream is converted more slowly than it plays. Pauses of its reader or provider don't count. */
export class Pace {
  #first: { atMs: number; seconds: number; waitedMs: number } | null = null
  #pausedMs = 0
  #pausedAt = 0

  /** Takes note of the next part, which ends at this second of the stream, and tells whether it came too slowly. */
  isTooSlow({ seconds, waitedMs = 0 }: Pick<StreamPart, 'seconds' | 'waitedMs'>): boolean {
    this.#pausedAt = performance.now()
    this.#first ??= { atMs: this.#pausedAt, seconds, waitedMs }
    const workedMs = this.#pausedAt - this.#first.atMs - this.#pausedMs - (waitedMs - this.#first.waitedMs)
    return workedMs > longEnoughMs && (seconds - this.#first.seconds) * 1000 < workedMs - mostBehindMs
  }

  /** Called when the reader wants the next part, which ends its pause. */
  goOn() {
    this.#pausedMs += performance.now() - this.#pausedAt
  }
}
