import { afterEach, expect, test, vi } from 'vitest'
import { settingsStore } from '../../../core/settings/setting.ts'
import { data } from '../../../core/state/async.ts'
import { Container } from '../../../core/state/container.ts'
import { fixtureSettings } from '../../../core/settings/fixture_settings.ts'
import type { Playlist } from '../../../database/records.ts'
import type { PlaylistManager } from '../../catalogue/application/playlist_manager.ts'
import { effectivePlaylistId, playlistList } from '../../library/application/playlist_state.ts'
import { playlistWork } from '../../catalogue/application/playlist_work.ts'
import { dismissExpiryNotice, playlistExpiryBanner } from '../../playlists/application/expiry_notice.ts'
import { splitPosterFan } from './home_art.ts'
import { homeRefreshBusy, homeRefreshOutcomes, refreshFromHome } from './home_refresh.ts'

afterEach(() => vi.useRealTimers())

test.each([
  [0, 0, 0],
  [1, 1, 0],
  [6, 1, 5],
  [8, 2, 6],
  [12, 4, 6],
])('%i pictures of series are %i large and %i small ones', (count, lead, row) => {
  const split = splitPosterFan(Array.from({ length: count }, (_, i) => `${i}`))
  expect([split.lead.length, split.row.length]).toEqual([lead, row])
})

test('an account that is about to end is told until put away; one that has ended again each day', async () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 7, 23, 50), toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  const settings = await fixtureSettings()
  const account = (accountExpiresAt: Date) =>
    data([{ id: 1, name: 'TV', accountCheckedAt: new Date(), accountStatus: 'Active', accountExpiresAt } as Playlist])
  let list = account(new Date(2026, 2, 10, 12))
  const c = new Container()
    .override(settingsStore, () => settings)
    .override(effectivePlaylistId, () => data(1))
    .override(playlistList, () => list)
  c.listen(playlistExpiryBanner, () => {})
  const banner = () => c.read(playlistExpiryBanner)
  expect(banner()).toMatchObject({ state: 'expiringSoon', daysLeft: 2 })
  await dismissExpiryNotice(c, banner()!)
  expect(banner()).toBeNull()
  vi.advanceTimersByTime(15 * 60_000)
  expect(banner()).toBeNull()

  list = account(new Date(2026, 2, 7, 12))
  c.invalidate(playlistList)
  await dismissExpiryNotice(c, banner()!)
  expect(banner()).toBeNull()
  vi.advanceTimersByTime(24 * 60 * 60_000)
  expect(banner()).toMatchObject({ state: 'expired', daysLeft: 0 })
  c.dispose()
})

test('each playlist is refreshed until all is in, tells what is new, and a second press does nothing', async () => {
  let selected = 1
  const rest = Promise.withResolvers<void>()
  const refreshPlaylist = vi.fn(async () => ({ newChannels: 3, newCategories: 1 }))
  const work = { refreshPlaylist, untilIdle: () => rest.promise } as unknown as PlaylistManager
  const c = new Container()
    .override(effectivePlaylistId, () => data(selected))
    .override(playlistWork, () => work as never)
  const refreshing = refreshFromHome(c)
  await refreshFromHome(c)
  expect([c.read(homeRefreshBusy), c.read(homeRefreshOutcomes)]).toEqual([true, []])
  selected = 2
  c.invalidate(effectivePlaylistId)
  expect(c.read(homeRefreshBusy)).toBe(false)
  refreshPlaylist.mockRejectedValueOnce(new Error('down'))
  await refreshFromHome(c)
  rest.resolve()
  await refreshing
  expect(refreshPlaylist.mock.calls).toEqual([[1], [2]])
  expect(c.read(homeRefreshOutcomes)).toEqual([
    { playlistId: 2, kind: 'network' },
    { playlistId: 1, kind: 'done', newChannels: 3, newCategories: 1 },
  ])
})
