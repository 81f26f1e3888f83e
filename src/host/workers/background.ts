/** The worker that `BackgroundWork` starts for one task, and that ends with it. */
import { workerData } from 'node:worker_threads'
import { refreshGuidesInBackground } from '../../features/epg/application/background_refresh.ts'
import { startRuntime } from '../../platform/node/worker_thread.ts'
import { readGuide } from './read_guide.ts'

const runtime = await startRuntime()
try {
  await refreshGuidesInBackground(runtime, readGuide, (workerData as { taskName: string }).taskName)
} finally {
  runtime.database.close()
}
process.exit()
