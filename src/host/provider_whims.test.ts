import { afterEach, beforeEach, expect, test } from 'vitest'
import type { FaultName, FaultSetting } from '../../tools/provider/faults.ts'
import { startProvider, type SampleProvider } from '../../tools/provider/provider.ts'
import { DiskFull } from '../core/errors/disk_full.ts'
import { configureLogger } from '../core/log/logger.ts'
import type { Playlist } from '../database/records.ts'
import { EpgRefreshService } from '../features/epg/application/epg_refresh_service.ts'
import { PlaylistRefreshes } from '../features/catalogue/application/playlist_refreshes.ts'
import { PlaylistManager } from '../features/catalogue/application/playlist_manager.ts'
import { mountSmallDisk } from '../platform/node/fixture_disk.ts'
import { fixtureRuntime } from '../platform/node/fixture_runtime.ts'
import { readGuide } from './workers/read_guide.ts'

let provider: SampleProvider
let disk: ReturnType<typeof mountSmallDisk>
let runtime: Awaited<ReturnType<typeof fixtureRuntime>>
let manager: PlaylistManager

beforeEach(async () => {
  configureLogger({ print: () => {} })
  provider = await startProvider({ guideChannels: 20 })
  disk = mountSmallDisk(128)
  runtime = await fixtureRuntime(disk?.folder)
  const guides = new EpgRefreshService(runtime, readGuide)
  manager = new PlaylistManager(runtime, new PlaylistRefreshes(runtime, guides))
})
afterEach(async () => {
  await provider.close()
  await runtime[Symbol.asyncDispose]()
  disk?.unmount()
})

async function addPlaylist(connection: Partial<Playlist>): Promise<number> {
  const now = new Date()
  const playlist = { name: 'TV', kind: 'm3u_url', userAgent: '', createdAt: now, updatedAt: now, ...connection }
  return runtime.database.playlists.insertPlaylist(playlist)
}

/** Gives every fourth entry each mark that a user can set. The HD and SD forms of a channel get different ones. */
const use = `
  UPDATE channels SET is_favorite = 1, custom_name = 'My ' || id, custom_number = id WHERE id % 4 = 0;
  UPDATE channels SET is_hidden = 1, sort_order = 1000 - id WHERE id % 4 = 1;
  UPDATE playlists SET is_arranged = 1;
  UPDATE categories SET is_hidden = 1 WHERE id % 4 = 0;
  UPDATE movies SET is_favorite = 1 WHERE id % 4 = 0;
  UPDATE series SET is_favorite = 1 WHERE id % 4 = 0;
  INSERT INTO watch_progress (playlist_id, kind, content_id, provider_id, position_ms, duration_ms, last_watched_at)
    SELECT playlist_id, 'movie', id, provider_stream_id, id, 9, 1 FROM movies WHERE id % 4 = 0 UNION ALL
    SELECT playlist_id, 'episode', id, provider_episode_id, id, 9, 1 FROM episodes WHERE id % 4 = 0`

const inUse = () =>
  runtime.database.transaction(({ connection }) =>
    [
      "SELECT id, replace(name, 'VIP ', ''), is_favorite, is_hidden, custom_name, custom_number, sort_order FROM channels ORDER BY id",
      // Groups of an M3U list are left out: known by their names alone, they are new once they are renamed.
      "SELECT c.id, replace(c.name, 'VIP ', ''), c.is_hidden FROM categories c JOIN playlists p ON p.id = c.playlist_id AND p.kind = 'xtream' ORDER BY c.id",
      'SELECT id, title, is_favorite FROM movies ORDER BY id',
      'SELECT id, name, is_favorite FROM series ORDER BY id',
      `SELECT m.id, w.position_ms FROM watch_progress w JOIN movies m
         ON m.provider_stream_id = w.provider_id AND m.playlist_id = w.playlist_id AND w.kind = 'movie' ORDER BY m.id`,
      `SELECT e.id, w.position_ms FROM watch_progress w JOIN episodes e
         ON e.provider_episode_id = w.provider_id AND e.playlist_id = w.playlist_id AND w.kind = 'episode' ORDER BY e.id`,
      `SELECT c.id, count(*) FROM channels c JOIN playlists p ON p.id = c.playlist_id JOIN epg_programs e
         ON e.playlist_id = p.id AND e.provider_channel_id = c.provider_stream_id AND e.revision = p.active_epg_revision
         GROUP BY c.id ORDER BY c.id`,
    ].map((query) => connection.values(query)),
  )

type Whim = [FaultName, FaultSetting?]

/** One refresh in each row: whether it succeeds, and the faults that the provider has during this refresh alone. */
const month: [isTaken: boolean, ...Whim[]][] = [
  [true, ['newPassword']],
  [true, ['renumbered']],
  [true, ['renamedChannels']],
  [true],
  [true, ['renumbered'], ['renamedChannels']],
  [false, ['tornList'], ['invalidJson', { only: 'get_' }]],
  [false, ['brokenBody']],
  [true, ['unavailable', { only: 'xmltv' }], ['webPage', { only: 'guide' }], ['renumbered']],
]

test('what a user did survives a month of a provider’s whims, and a full disk', async () => {
  const login = { kind: 'xtream', host: provider.address, username: 'demo', password: 'demo' } as const
  const playlists = [
    await addPlaylist({ m3uUrl: provider.playlistAddress, epgUrl: provider.guideAddress }),
    await addPlaylist(login),
  ]
  const refresh = async () => {
    const outcomes = await Promise.allSettled(playlists.map((id) => manager.refreshPlaylist(id)))
    for (const id of playlists) await manager.untilIdle(id)
    return outcomes
  }
  await refresh()
  await runtime.database.transaction(({ connection }) => connection.exec(use))
  const before = await inUse()
  expect(before.map(({ length }) => length > 0)).toEqual(Array(7).fill(true))

  for (const [isTaken, ...whims] of month) {
    for (const [name, setting] of whims) provider.faults.set(name, setting)
    const statuses = (await refresh()).map(({ status }) => status)
    expect(statuses, JSON.stringify(whims)).toEqual(Array(2).fill(isTaken ? 'fulfilled' : 'rejected'))
    expect(await inUse(), JSON.stringify(whims)).toEqual(before)
    provider.faults.clear()
  }

  if (!disk) return
  disk.fill()
  // The provider has gone back to its old numbers, so there is much to write.
  expect(await refresh()).toMatchObject(Array(2).fill({ reason: expect.any(DiskFull) }))
  expect(await inUse()).toEqual(before)
})
