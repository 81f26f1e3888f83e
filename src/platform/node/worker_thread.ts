import { parentPort, workerData, type MessagePort } from 'node:worker_threads'
import { configureLogger, logThreshold } from '../../core/log/logger.ts'
import { takeHostSecret } from '../../core/settings/host_secret.ts'
import { SettingsStore } from '../../core/settings/settings_store.ts'
import { setSteadyClock } from '../../core/steady_clock.ts'
import { Peer, type Services } from '../calls/peer.ts'
import type { Platform } from '../contracts.ts'
import type { WorkerRuntime } from '../worker_runtime.ts'
import { DiskRoom } from './disk_room.ts'
import { httpTransport } from './http_transport.ts'
import { openWorkerDatabase } from './local_database.ts'
import { parentWire, portWire } from './port_wire.ts'
import { uptimeMs } from './uptime.ts'

/** Connects a worker thread, which the host has started, to the host and to the database. */
export async function startRuntime(): Promise<WorkerRuntime> {
  configureLogger({ threshold: logThreshold(process.env.QORVANE_LOG) })
  setSteadyClock(uptimeMs)
  const platform = new Peer(parentWire()).services<Platform>()
  const { home, path } = workerData as { home: string; path: string }
  const [database, settings] = await Promise.all([
    openWorkerDatabase(path, platform.writePlace, platform.tableChanges, new DiskRoom(home)),
    SettingsStore.load(platform.preferences),
  ])
  await takeHostSecret(settings)
  return { platform, database, settings, http: httpTransport }
}

/** Connects this worker thread to the host, and offers the services from `makeServices` to every page that connects. */
export function serveWorker(makeServices: (runtime: WorkerRuntime) => Promise<Services> | Services) {
  const started = startRuntime().then(makeServices)
  // Calls that come before the services are ready wait in their port.
  parentPort!.on('message', (message: unknown) => {
    if (typeof message === 'string') return
    const { page } = message as { page: MessagePort }
    started.then(
      (services) => new Peer(portWire(page), services),
      () => page.close(),
    )
  })
  // An error that nobody catches ends the worker, and the host starts it again.
  started.catch((error: unknown) => {
    throw error
  })
}
