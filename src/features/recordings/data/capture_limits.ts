export interface CaptureLimits {
  readonly sizeTickMs: number
  /** How long a recording goes on after its playlist was deleted: until the user can no longer undo that. */
  readonly undoMs: number
  /** The pause before each new attempt. The last one repeats. */
  readonly reconnectDelaysMs: readonly number[]
  /** The pause before each new attempt while the provider answers, but has sent no stream yet. The last one repeats. */
  readonly refusalDelaysMs: readonly number[]
  /**
   * How long nothing may come before the user is told that a part is missing. Some providers send pieces of ten
   * seconds.
   */
  readonly mostSilenceMs: number
  /** How large a file may always become. It may also take half of the room that was free when its recording began. */
  readonly mostFileBytes: number
  readonly mostSegmentBytes: number
  readonly mostPlaylistBytes: number
}

const megabyte = 1024 * 1024

export const captureLimits: CaptureLimits = {
  sizeTickMs: 5000,
  undoMs: 6000,
  reconnectDelaysMs: [1000, 2000, 4000, 5000],
  // Asks often in the first minutes, since many refusals end by then: somebody else gives up the connection, or the
  // channel is switched on late.
  refusalDelaysMs: [1000, 2000, 4000, 8000, ...Array<number>(12).fill(15_000), 60_000],
  mostSilenceMs: 15_000,
  mostFileBytes: 4096 * megabyte,
  mostSegmentBytes: 64 * megabyte,
  mostPlaylistBytes: 2 * megabyte,
}
