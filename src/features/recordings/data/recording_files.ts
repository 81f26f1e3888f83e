/** The files of recordings. The worker hands this in, since features don't know Node. */
export interface RecordingFiles {
  /** Opens a file to continue it, or an empty one that replaces any other at this path. */
  open(path: string, isContinued: boolean): Promise<RecordingFile>
  /** The file's size if it begins like a stream that plays, else 0. */
  usableBytes(path: string): Promise<number>
  freeBytes(): Promise<number>
  /** Deletes a file. Does nothing if there is none. */
  remove(path: string): Promise<void>
  /** The paths of files that weren't written to since `time`. */
  listOlderThan(time: Date): Promise<string[]>
}

export interface RecordingFile {
  readonly bytes: number
  /** When the file was last written to before it was opened. */
  readonly writtenAt: Date
  /**
   * Looks for the beginning of the next stream in the file, and returns its place. Then `write` leaves out what the file
   * has already. If it isn't there, or no stream follows, this removes what stands behind `keptBytes`.
   */
  rejoin(start: Uint8Array | null, keptBytes?: number): Promise<{ readonly at: number } | null>
  /** Resolves when the file can take more. Fails when the disk is full. */
  write(bytes: Uint8Array): Promise<void>
  close(): Promise<void>
}

/** A recording's path, as it stands in the database. */
export const recordingPath = (id: number) => `recordings/${id}.ts`

export const isRecordingPath = (path: string) => /^recordings\/\d+\.ts$/.test(path)
