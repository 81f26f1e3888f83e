/** A worker that renames one channel. To the page that is like an import, only smaller. */
import { workerData } from 'node:worker_threads'
import { serveWorker } from '../platform/node/worker_thread.ts'

serveWorker(async ({ database }) => {
  const { name } = workerData as { name: string }
  await database.transaction((db) =>
    db.connection.run('UPDATE channels SET custom_name = ? WHERE sort_order = 1', [name]),
  )
  return {}
})
