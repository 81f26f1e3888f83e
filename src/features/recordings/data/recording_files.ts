/** Where recordings are kept. The worker hands it in. */
export interface RecordingFiles {
  /** To be continued, or an empty one in place of any other with this path. */
  open(path: string, isContinued: boolean): Promise<RecordingFile>
  /** The file's size if it begins like a stream that plays, else 0. */
  usableBytes(path: string): Promise<number>
  /** Nothing to do where there is no such file. */
  remove(path: string): Promise<void>
  /** Paths of the files that weren't written to since then. */
  listOlderThan(time: Date): Promise<string[]>
}

export interface RecordingFile {
  readonly bytes: number
  /** What begins so may have come before: of what is written next, all that the file ends with is left out. */
  rejoin(start: Uint8Array): Promise<void>
  /** Ends when more may come. Fails when the disk takes no more. */
  write(bytes: Uint8Array): Promise<void>
  close(): Promise<void>
}

/** As the database names it. */
export const recordingPath = (id: number) => `recordings/${id}.ts`

export const isRecordingPath = (path: string) => /^recordings\/\d+\.ts$/.test(path)
