import { expect, test, vi } from 'vitest'
import { loadEnvironmentFile } from '../../../core/environment.ts'
import { playlistsOnWebToldSetting } from '../../../core/settings/app_settings.ts'
import { fixtureSettings } from '../../../core/settings/fixture_settings.ts'
import { settingsStore } from '../../../core/settings/setting.ts'
import { Container } from '../../../core/state/container.ts'
import { endOnboardingForWeb, portalSync } from './playlists_on_web.ts'

test('the onboarding tells of the playlists on the web at its first time only', async () => {
  await loadEnvironmentFile(async () => 'API_BASE_URL=https://api.tv.test')
  const store = await fixtureSettings({ playlists_on_web_onboarding_replay_v1: true })
  const queueLocalPlaylistsForWeb = vi.fn(async () => 1)
  const c = new Container()
    .override(settingsStore, () => store)
    .override(portalSync, () => ({ queueLocalPlaylistsForWeb }) as never)
  await endOnboardingForWeb(c)
  expect(c.read(playlistsOnWebToldSetting)).toBe(false)
  expect(queueLocalPlaylistsForWeb).not.toHaveBeenCalled()
  await endOnboardingForWeb(c)
  expect(c.read(playlistsOnWebToldSetting)).toBe(true)
  expect(queueLocalPlaylistsForWeb).toHaveBeenCalledOnce()
})
