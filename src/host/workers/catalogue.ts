/**
 * The `catalogue` worker: everything that reads providers and fills the lists. It lives as long as the host, so a
 * running import survives a closed dialog and a reloaded page.
 */
import { serveWorker } from '../../platform/node/worker_runtime.ts'

export interface CatalogueServices {}

serveWorker(() => ({}) satisfies CatalogueServices)
