import { expect, onTestFinished, test, vi } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import { defaultPlayerSetting } from '../../../core/settings/app_settings.ts'
import { platform } from '../../../platform/services.ts'
import { Navigator } from '../../../ui/navigation/navigator.ts'
import { playerRouteArgs } from '../../locations.ts'
import { fixturePlayer } from '../../playback/application/fixture_player.ts'
import { PlayerPage } from './player_page.ts'

test('once another program plays the channel the player’s page closes, and what was opened on it', async () => {
  configureLogger({ print: () => {} })
  vi.stubGlobal('reportError', (error: unknown) => expect(error).toBe(null))
  const tv = await fixturePlayer()
  onTestFinished(async () => {
    await tv[Symbol.asyncDispose]()
    vi.unstubAllGlobals()
  })
  tv.c.override(defaultPlayerSetting as never, () => 'vlc' as never)
  const asked = Promise.withResolvers<void>()
  const started = Promise.withResolvers<'started'>()
  const launch = () => {
    asked.resolve()
    return started.promise
  }
  Object.assign(tv.c.read(platform), { externalPlayers: { launch } })
  const navigator = new Navigator({
    routes: ['/live', '/player/:playlistId/:itemId'].map((path) => ({ path, build: () => null, transition: 'none' })),
    buildShell: () => null,
    notFound: () => null,
  })
  navigator.go('/live')
  navigator.open('/player/1/1')
  const match = { location: '', params: {}, query: new URLSearchParams() }
  const player = new PlayerPage(tv.c, navigator, navigator.top!, {
    ...playerRouteArgs(match),
    playlistId: 1,
    itemId: 1,
  })
  onTestFinished(player.split.start())
  await asked.promise
  player.openOptions()
  await expect.poll(() => navigator.state.stack.length).toBe(3)
  started.resolve('started')
  await expect.poll(() => navigator.state.stack.map(({ location }) => location)).toEqual(['/live'])
})
