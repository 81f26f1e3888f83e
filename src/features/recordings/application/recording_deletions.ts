import { AppLogger } from '../../../core/log/logger.ts'
import type { WorkerDatabase } from '../../../platform/worker_database.ts'
import { isRecordingPath, type RecordingFiles } from '../data/recording_files.ts'

/** Deletes the files of deleted recordings. The database lists each file until it is gone, even after a crash. */
export async function drainRecordingFileDeletions(
  { recordings }: Pick<WorkerDatabase, 'recordings'>,
  files: RecordingFiles,
) {
  for (const { id, relativePath } of await recordings.nextFileDeletions()) {
    try {
      if (!isRecordingPath(relativePath)) AppLogger.warn(`a file that is no recording is left alone: ${relativePath}`)
      else if (!(await recordings.isPathReferenced(relativePath))) await files.remove(relativePath)
      await recordings.deleteFileDeletion(id)
    } catch (error) {
      AppLogger.warn(`the file of a deleted recording stays for now: ${relativePath}`, error)
      await recordings.bumpFileDeletionAttempt(id, new Date())
    }
  }
}

const orphanAgeMs = 24 * 3_600_000
const mostOrphans = 50

/** Lists files for deletion that belong to no recording, as there are after an older database was restored. */
export async function queueOrphans({ recordings }: Pick<WorkerDatabase, 'recordings'>, files: RecordingFiles) {
  let left = mostOrphans
  for (const path of await files.listOlderThan(new Date(Date.now() - orphanAgeMs))) {
    if (await recordings.isPathReferenced(path)) continue
    await recordings.enqueueFileDeletion(path)
    if (--left === 0) return
  }
}
