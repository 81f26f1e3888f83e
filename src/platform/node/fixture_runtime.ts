import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setSteadyClock } from '../../core/steady_clock.ts'
import { SettingsStore } from '../../core/settings/settings_store.ts'
import { TableChanges, WritePlace } from '../../host/database/write_place.ts'
import { PreferencesFile } from '../../host/preferences.ts'
import type { WorkerRuntime } from '../worker_runtime.ts'
import { httpTransport } from './http_transport.ts'
import { openWorkerDatabase } from './local_database.ts'
import { uptimeMs } from './uptime.ts'

/** A worker's runtime for tests: with a new database and real requests, but only stand-ins for the host's services. */
export async function fixtureRuntime(parent = tmpdir()) {
  setSteadyClock(uptimeMs)
  const folder = await mkdtemp(join(parent, 'qorvane-runtime-'))
  const preferences = new PreferencesFile(join(folder, 'preferences.json'))
  const database = await openWorkerDatabase(join(folder, 'test.sqlite'), new WritePlace(), new TableChanges())
  const platform = {
    preferences,
    hostLookup: {
      resolve: async () => [],
      resolveStreamHost: async (address: string, headers: object) => ({ address, headers }),
    },
    images: { prefetchLogo: async () => {} },
    device: { getDeviceId: async () => '9F:86:D0:81:88:4C', isClockSet: async () => null },
    networkHealth: { reportSuccess: async () => {}, reportFailure: async () => {} },
  }
  const runtime: WorkerRuntime = {
    platform: platform as unknown as WorkerRuntime['platform'],
    database,
    settings: await SettingsStore.load(preferences),
    http: httpTransport,
  }
  return {
    ...runtime,
    folder,
    async [Symbol.asyncDispose]() {
      database.close()
      // The last request may still write to the folder, so removing it may take several tries.
      await rm(folder, { recursive: true, maxRetries: 5 })
    },
  }
}
