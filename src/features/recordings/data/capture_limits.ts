export interface CaptureLimits {
  readonly sizeTickMs: number
  /** Before each new attempt; the last one counts on. */
  readonly reconnectDelaysMs: readonly number[]
  /** So often, and so long, a stream may fail that has sent nothing yet. */
  readonly mostAttempts: number
  readonly longestStartMs: number
  readonly mostFileBytes: number
  readonly mostSegmentBytes: number
  readonly mostPlaylistBytes: number
}

const megabyte = 1024 * 1024

export const captureLimits: CaptureLimits = {
  sizeTickMs: 5000,
  reconnectDelaysMs: [1000, 2000, 4000, 5000],
  mostAttempts: 10,
  longestStartMs: 60_000,
  mostFileBytes: 4096 * megabyte,
  mostSegmentBytes: 64 * megabyte,
  mostPlaylistBytes: 2 * megabyte,
}
