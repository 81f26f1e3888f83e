import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { MessageChannel } from 'node:worker_threads'
import { expect, onTestFinished, test } from 'vitest'
import { configureLogger } from '../../core/log/logger.ts'
import { AccessObjects } from '../../database/access_objects.ts'
import { insertMovies } from '../../database/fixture_rows.ts'
import { insertRow } from '../../database/row_writes.ts'
import { categories } from '../../database/schema.ts'
import { Peer } from '../../platform/calls/peer.ts'
import { openConnection } from '../../platform/node/open_database.ts'
import { portWire } from '../../platform/node/port_wire.ts'
import { startHost } from '../host.ts'
import type { CatalogueServices } from '../../platform/contracts.ts'

async function testHost() {
  configureLogger({ print: () => {} })
  const home = await mkdtemp(join(tmpdir(), 'qorvane-catalogue-'))
  onTestFinished(() => rm(home, { recursive: true }))
  const host = await startHost({ home, port: 0, key: 'key', pageFolder: home })
  onTestFinished(() => host.close())
  const startWorker = () => {
    const worker = host.startWorker(new URL('catalogue.ts', import.meta.url))
    onTestFinished(async () => {
      await worker.terminate()
    })
    const { port1, port2 } = new MessageChannel()
    worker.postMessage({ page: port2 }, [port2])
    return new Peer(portWire(port1)).services<CatalogueServices>()
  }
  return { home, startWorker }
}

test('playlists are imported and refreshed, too, where the file .env can not be read', async () => {
  const { home, startWorker } = await testHost()
  await mkdir(join(home, '.env'))
  expect(await startWorker().portal.isChecking()).toBe(false)
})

test("films that an older version has stored are judged anew at the start, by the playlist's own pattern if it has one, and only once", async () => {
  const { home, startWorker } = await testHost()
  const db = await openConnection(join(home, 'documents', 'qorvane.sqlite'), 'write')
  onTestFinished(() => db.close())
  const { playlists } = new AccessObjects(db)
  const now = new Date()
  for (const adultRegex of [null, 'x-mas']) {
    const playlist = { name: 'TV', kind: 'xtream', userAgent: 'VLC', createdAt: now, updatedAt: now, adultRegex }
    const playlistId = playlists.insertPlaylist(playlist)
    for (const title of ['VODEROTIC', 'VOD | X-MAS']) {
      const categoryId = insertRow(db, categories, { playlistId, kind: 'vod', name: title, providerCategoryId: title })
      const film = { playlistId, providerStreamId: title, title, streamUrl: 'x' }
      // An older version took the wrong one of the two names for an adult one.
      insertMovies(db, [
        { ...film, categoryId },
        { ...film, isAmongAdults: title === 'VOD | X-MAS' },
      ])
    }
  }
  startWorker()
  const marked = () => db.values('SELECT playlist_id, title FROM movies WHERE is_among_adults = 1 ORDER BY id')
  await expect.poll(marked, { timeout: 10_000 }).toEqual([
    [1, 'VODEROTIC'],
    [2, 'VOD | X-MAS'],
  ])

  // The next start finds the same rules, and looks at no title. Its first change comes after what the start writes.
  db.exec('UPDATE movies SET is_among_adults = 0')
  await startWorker().playlists.renamePlaylist(1, 'Television')
  expect(marked()).toEqual([])
})
