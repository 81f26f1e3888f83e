/** The worker that the scheduler starts for one task, and that ends with it. */
import { workerData } from 'node:worker_threads'
import { epgWorkmanagerCallback } from '../../features/epg/application/epg_workmanager.ts'
import { startRuntime } from '../../platform/node/worker_thread.ts'
import { readGuide } from './read_guide.ts'

const runtime = await startRuntime()
try {
  await epgWorkmanagerCallback(runtime, readGuide, (workerData as { taskName: string }).taskName)
} finally {
  runtime.database.close()
}
process.exit()
