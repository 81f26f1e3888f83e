import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startProvider } from '../../tools/provider/provider.ts'
import type { PreferencesService } from '../core/settings/preferences.ts'
import { AccessObjects } from '../database/access_objects.ts'
import { openConnection } from '../platform/node/open_database.ts'
import { startHost } from './host.ts'

test('what is set just before the program ends is kept', async () => {
  const home = await mkdtemp(join(tmpdir(), 'qorvane-host-'))
  onTestFinished(() => rm(home, { recursive: true }))
  const host = await startHost({ home, port: 0, key: 'key', pageFolder: home })
  const preferences = host.services.preferences as PreferencesService
  const kept = Array.from({ length: 100 }, (_, number) => preferences.write('last', number))
  await host.close()
  expect(JSON.parse(await readFile(join(home, 'preferences.json'), 'utf8'))).toMatchObject({ last: kept.length - 1 })
})

test('whoever closes the program twice during the first import has his films at the third start', async () => {
  const home = await mkdtemp(join(tmpdir(), 'qorvane-host-'))
  onTestFinished(() => rm(home, { recursive: true }))
  const provider = await startProvider()
  onTestFinished(() => provider.close())
  const start = () => startHost({ home, port: 0, key: 'key', pageFolder: home })
  await (await start()).close()
  const connection = await openConnection(join(home, 'documents', 'qorvane.sqlite'), 'write')
  const { playlists, movies } = new AccessObjects(connection)
  const login = { kind: 'xtream', host: provider.address, username: 'demo', password: 'demo' }
  const now = new Date()
  const times = { createdAt: now, updatedAt: now, epgLastRefreshedAt: now }
  const id = playlists.insertPlaylist({ name: 'TV', userAgent: '', isIncomplete: true, ...login, ...times })
  provider.faults.set('stalledBody', { only: 'get_vod_streams' })
  const countAsked = () => provider.requests.filter(({ path }) => path.includes('get_vod_streams')).length
  for (const times of [1, 2]) {
    const host = await start()
    await vi.waitUntil(() => countAsked() === times, { timeout: 20_000 })
    await host.close()
  }
  provider.faults.clear()
  const host = await start()
  await vi.waitUntil(() => playlists.listIncomplete().length === 0, { timeout: 20_000 })
  expect(movies.countMovies(id)).toBe(60)
  await host.close()
  connection.close()
})
