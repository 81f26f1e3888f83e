export interface CaptureLimits {
  readonly sizeTickMs: number
  /** How long a recording goes on after its playlist was deleted: until the user can no longer undo that. */
  readonly undoMs: number
  /** Before each new attempt; the last one counts on. */
  readonly reconnectDelaysMs: readonly number[]
  /** Before each new attempt after an answer without a stream, where none has come yet; the last one counts on. */
  readonly refusalDelaysMs: readonly number[]
  /** What is missing by more is told. Some providers send a stream in pieces of ten seconds. */
  readonly mostSilenceMs: number
  /** A file may also take half of the room that was free when its recording began, whichever is more. */
  readonly mostFileBytes: number
  readonly mostSegmentBytes: number
  readonly mostPlaylistBytes: number
}

const megabyte = 1024 * 1024

export const captureLimits: CaptureLimits = {
  sizeTickMs: 5000,
  undoMs: 6000,
  reconnectDelaysMs: [1000, 2000, 4000, 5000],
  // Whoever uses the connection, or is late to switch the channel on, is often done after some minutes.
  refusalDelaysMs: [1000, 2000, 4000, 8000, ...Array<number>(12).fill(15_000), 60_000],
  mostSilenceMs: 15_000,
  mostFileBytes: 4096 * megabyte,
  mostSegmentBytes: 64 * megabyte,
  mostPlaylistBytes: 2 * megabyte,
}
