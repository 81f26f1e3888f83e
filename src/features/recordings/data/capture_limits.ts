export interface CaptureLimits {
  /** The pause before a recording looks again for a channel that is missing from the provider's list. */
  readonly lookAgainMs: number
  readonly sizeTickMs: number
  /** How long a recording goes on after its playlist was deleted: until the user can no longer undo that. */
  readonly undoMs: number
  /** The pauses before the host is asked anew. The last one repeats. The host decides when to ask the provider. */
  readonly reconnectDelaysMs: readonly number[]
  /** How long nothing may come before a part counts as missing. Some providers send pieces of ten seconds. */
  readonly mostSilenceMs: number
  /** How large a file may always become. It may also take half of the room that was free when its recording began. */
  readonly mostFileBytes: number
  readonly mostSegmentBytes: number
  readonly mostPlaylistBytes: number
}

const megabyte = 1024 * 1024

export const captureLimits: CaptureLimits = {
  lookAgainMs: 30_000,
  sizeTickMs: 5000,
  undoMs: 6000,
  reconnectDelaysMs: [1000, 2000, 4000, 5000],
  mostSilenceMs: 15_000,
  mostFileBytes: 4096 * megabyte,
  mostSegmentBytes: 64 * megabyte,
  mostPlaylistBytes: 2 * megabyte,
}
