/*
 * Starts the sample provider and builds the test page at the same time, then starts a host on the
 * built page and returns both with the address that opens it. All that is written goes into one
 * new temporary folder. The caller must call `close`, or the servers and that folder stay.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'
import { startHost } from '../../src/host/host.ts'
import { pageAddress } from '../../src/host/loopback.ts'
import '../this_machine_only.ts'
import { startProvider, type ProviderOptions } from '../provider/provider.ts'

const key = 'player'

/** The sample provider, and a real host that shows the test page of the player engines. */
export async function startPlayerProgram(options: ProviderOptions = {}, port = 0) {
  const root = fileURLToPath(new URL('.', import.meta.url))
  const folder = await mkdtemp(join(tmpdir(), 'qorvane-player-'))
  const pageFolder = join(folder, 'page')
  const configFile = join(root, '..', '..', 'vite.config.ts')
  const [provider] = await Promise.all([
    startProvider(options),
    build({ root, configFile, mode: 'debug', logLevel: 'error', build: { outDir: pageFolder } }),
  ])
  // The host's home lies beside the page in `folder`, so removing that one folder takes both away.
  const home = join(folder, 'home')
  const host = await startHost({ home, port, key, pageFolder })
  return {
    home,
    provider,
    host,
    address: `${pageAddress(key, host.port)}&provider=${encodeURIComponent(provider.address)}`,
    // The folder goes last, since the host has its home and its page in it.
    async close() {
      await host.close()
      await provider.close()
      await rm(folder, { recursive: true })
    },
  }
}
