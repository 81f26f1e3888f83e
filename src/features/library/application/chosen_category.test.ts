import { expect, test, vi } from 'vitest'
import { fixtureSettings } from '../../../core/settings/fixture_settings.ts'
import { settingsStore } from '../../../core/settings/setting.ts'
import { Container } from '../../../core/state/container.ts'
import { fixtureRuntime } from '../../../platform/node/fixture_runtime.ts'
import { appDatabase } from '../../../platform/services.ts'
import { selectPlaylist } from './playlist_selection.ts'
import { activeLiveCategoryId, visibleLiveCategories } from './channel_lists.ts'
import { selectLiveCategory } from './chosen_category.ts'

test('each playlist opens in the category chosen last, as long as the user may see it', async () => {
  await using runtime = await fixtureRuntime()
  const { database } = runtime
  const stored = {}
  const now = new Date()
  const playlist = { name: 'TV', kind: 'm3u_url', userAgent: '', createdAt: now, updatedAt: now }
  for (const _ of ['A', 'B']) await database.playlists.insertPlaylist(playlist)
  await database.transaction(({ connection }) =>
    connection.exec(`INSERT INTO categories (id, playlist_id, provider_category_id, name, kind) VALUES
      (1, 1, '1', 'News', 'live'), (2, 1, '2', 'Sport', 'live'), (3, 2, '1', 'Films', 'live')`),
  )
  const start = async () => {
    const settings = await fixtureSettings(stored)
    return new Container().override(appDatabase, () => database).override(settingsStore, () => settings)
  }
  const open = async (c: Container, playlistId: number) => {
    selectPlaylist(c, playlistId)
    c.listen(visibleLiveCategories, () => {})
    await vi.waitUntil(() => c.read(visibleLiveCategories).status === 'data')
    return c.read(activeLiveCategoryId)
  }
  const first = await start()
  expect(await open(first, 1)).toBeNull()
  selectLiveCategory(first, 2)
  expect(await open(first, 2)).toBeNull()
  selectLiveCategory(first, 3)
  expect(await open(first, 1)).toBe(2)
  first.dispose()

  const second = await start()
  expect(await open(second, 2)).toBe(3)
  expect(await open(second, 1)).toBe(2)
  await database.categories.setHidden([2], true)
  await expect.poll(() => second.read(activeLiveCategoryId)).toBeNull()
  second.dispose()
})
