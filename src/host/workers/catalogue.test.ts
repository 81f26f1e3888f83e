import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { MessageChannel } from 'node:worker_threads'
import { expect, test } from 'vitest'
import { configureLogger } from '../../core/log/logger.ts'
import { Peer } from '../../platform/calls/peer.ts'
import { portWire } from '../../platform/node/port_wire.ts'
import { startHost } from '../host.ts'
import type { CatalogueServices } from '../../platform/contracts.ts'

test('playlists are imported and refreshed, too, where the file .env can not be read', async () => {
  configureLogger({ print: () => {} })
  const home = await mkdtemp(join(tmpdir(), 'qorvane-catalogue-'))
  await mkdir(join(home, '.env'))
  const host = await startHost({ home, port: 0, key: 'key', pageFolder: home })
  const worker = host.startWorker(new URL('catalogue.ts', import.meta.url))
  const { port1, port2 } = new MessageChannel()
  worker.postMessage({ page: port2 }, [port2])
  const { portal } = new Peer(portWire(port1)).services<CatalogueServices>()
  expect(await portal.isChecking()).toBe(false)
  await worker.terminate()
  await host.close()
  await rm(home, { recursive: true })
})
