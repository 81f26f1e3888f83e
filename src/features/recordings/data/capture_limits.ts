export interface CaptureLimits {
  readonly sizeTickMs: number
  /** Before each new attempt; the last one counts on. */
  readonly reconnectDelaysMs: readonly number[]
  /** After so many answers without a stream there is none. */
  readonly mostRefusals: number
  /** What is missing by more is told. Some providers send a stream in pieces of ten seconds. */
  readonly mostSilenceMs: number
  readonly mostFileBytes: number
  readonly mostSegmentBytes: number
  readonly mostPlaylistBytes: number
}

const megabyte = 1024 * 1024

export const captureLimits: CaptureLimits = {
  sizeTickMs: 5000,
  reconnectDelaysMs: [1000, 2000, 4000, 5000],
  mostRefusals: 10,
  mostSilenceMs: 15_000,
  mostFileBytes: 4096 * megabyte,
  mostSegmentBytes: 64 * megabyte,
  mostPlaylistBytes: 2 * megabyte,
}
