/** The `recordings` worker: runs every capture, so that none depends on a page. */
import { join } from 'node:path'
import { workerData } from 'node:worker_threads'
import { RecordingControl } from '../../features/recordings/application/recording_control.ts'
import type { RecordingServices } from '../../platform/contracts.ts'
import { DiskRoom } from '../../platform/node/disk_room.ts'
import { serveWorker } from '../../platform/node/worker_thread.ts'
import { RecordingFolder } from '../recording_folder.ts'

serveWorker(async (runtime) => {
  const { home } = workerData as { home: string }
  const files = new RecordingFolder(join(home, 'documents'), new DiskRoom(home))
  const recordings = new RecordingControl(runtime, files)
  await recordings.start()
  return { recordings } satisfies RecordingServices
})
