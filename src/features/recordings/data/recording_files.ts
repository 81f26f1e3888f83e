/** Where recordings are kept. The worker hands it in. */
export interface RecordingFiles {
  /** An empty one, in place of any other with this path. */
  create(path: string): Promise<RecordingFile>
  /** Whether it begins like a stream that plays. */
  isUsable(path: string): Promise<boolean>
}

export interface RecordingFile {
  readonly bytes: number
  /** Ends when more may come. Fails when the disk takes no more. */
  write(bytes: Uint8Array): Promise<void>
  close(): Promise<void>
}

/** As the database names it. */
export const recordingPath = (id: number) => `recordings/${id}.ts`
