import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import { setSteadyClock } from '../../../core/steady_clock.ts'
import { playerRouteArgs } from '../../locations.ts'
import { isCasting, playOnReceiver } from '../../playback/application/casting.ts'
import { fixtureCastSession, fixturePlayer } from '../../playback/application/fixture_player.ts'
import { channelPreview, paneController } from '../../playback/application/players.ts'
import { PlayerSession } from './player_session.ts'
import { goOnWithSleepTimer, setSleepTimer, sleepMinutesLeft } from './sleep_timer.ts'

let tv: Awaited<ReturnType<typeof fixturePlayer>>

beforeEach(async () => {
  vi.stubGlobal('reportError', (error: unknown) => {
    throw error
  })
  configureLogger({ print: () => {} })
  tv = await fixturePlayer()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
})
afterEach(async () => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  await tv[Symbol.asyncDispose]()
})

const minutes = (count: number) => vi.advanceTimersByTime(count * 60_000)

test('the minutes that are left count down, through another channel, and then the picture pauses', async () => {
  const player = tv.c.read(paneController(0))
  await player.open(tv.sources.news)
  tv.engine.start()
  const seen: unknown[] = []
  const stop = tv.c.listen(sleepMinutesLeft, () => seen.push(tv.c.read(sleepMinutesLeft)))
  setSleepTimer(tv.c, 30)
  minutes(2)
  await player.open(tv.sources.sport)
  tv.engine.start()
  expect(seen).toEqual([30, 29, 28])
  minutes(27.9)
  expect(player.state.phase).not.toBe('paused')
  minutes(0.1)
  expect([player.state.phase, seen.slice(-2)]).toEqual(['paused', [1, null]])
  stop()
})

test('the timer runs while the machine sleeps, and closes the connection; a key opens the channel again', async () => {
  const player = tv.c.read(paneController(0))
  await player.open(tv.sources.news)
  tv.engine.start()
  setSleepTimer(tv.c, 60)
  vi.setSystemTime(Date.now() + 50 * 60_000)
  minutes(9)
  expect(player.state.phase).toBe('playing')
  minutes(1)
  expect([player.state.phase, tv.engine.isDisposed]).toEqual(['paused', true])
  await player.togglePlayPause()
  tv.engine.start()
  expect([player.state.phase, tv.engines.length, tv.engine.opened.length]).toEqual(['playing', 2, 1])
})

test('the timer lasts as long as it should, though the network sets the clock meanwhile', async () => {
  const player = tv.c.read(paneController(0))
  await player.open(tv.sources.news)
  tv.engine.start()
  const setByMs = 3 * 3_600_000
  setSleepTimer(tv.c, 30)
  vi.setSystemTime(Date.now() + setByMs)
  setSteadyClock(() => Date.now() - setByMs, 0)
  minutes(29)
  expect(player.state.phase).toBe('playing')
  minutes(1)
  expect(player.state.phase).toBe('paused')
})

test('the timer goes on after the program was loaded anew', async () => {
  setSleepTimer(tv.c, 30)
  minutes(20)
  await tv[Symbol.asyncDispose]()
  tv = await fixturePlayer()
  goOnWithSleepTimer(tv.c)
  const player = tv.c.read(paneController(0))
  await player.open(tv.sources.news)
  tv.engine.start()
  minutes(9)
  expect(player.state.phase).toBe('playing')
  minutes(1)
  expect(player.state.phase).toBe('paused')
})

test('the timer also ends what a receiver plays, which waits here where it was', async () => {
  vi.useRealTimers()
  const endSession = vi.fn<() => Promise<void>>(async () => tv.casting.tell(null))
  Object.assign(tv.casting, { endSession })
  const none = playerRouteArgs({ location: '', params: {}, query: new URLSearchParams() })
  const page = { setLocation() {}, leave() {}, goHome() {}, playsElsewhere: async () => false, tellRefused() {} }
  const session = new PlayerSession(tv.c, { ...none, playlistId: 1, itemId: 1, movieId: 1 }, page)
  const leave = session.start()
  await expect.poll(() => tv.engines[0]?.opened.length).toBe(1)
  const player = tv.c.read(paneController(0))
  await player.standBy()
  await playOnReceiver(tv.c, player.source!)
  const media = { title: '', subtitle: null, imageAddress: null, state: 'playing', isRefused: false } as const
  tv.casting.tell({ ...fixtureCastSession, content: tv.casting.loads[0]!.content, media: { ...media, atSeconds: 90 } })
  await expect.poll(() => tv.c.read(isCasting)).toBe(true)

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  setSleepTimer(tv.c, 30)
  minutes(30)
  vi.useRealTimers()
  await expect.poll(() => tv.c.read(isCasting)).toBe(false)
  expect(endSession).toHaveBeenCalledOnce()
  expect([player.state, tv.engines.length]).toMatchObject([{ phase: 'paused', positionMs: 90_000 }, 1])
  await player.togglePlayPause()
  await expect.poll(() => tv.engines.length).toBe(2)
  leave()
})

test.each([
  { what: 'the same channel doesn’t play', next: 'news', phase: 'paused' },
  { what: 'another one is watched by somebody who is awake', next: 'sport', phase: 'playing' },
] as const)('the timer ends while a stream opens: $what', async ({ next, phase }) => {
  const player = tv.c.read(paneController(0))
  setSleepTimer(tv.c, 30)
  minutes(29.99)
  await player.open(tv.sources.news)
  minutes(0.01)
  if (next !== 'news') await player.open(tv.sources[next])
  tv.engine.start()
  expect(player.state.phase).toBe(phase)
})

test('once the player is left, the preview stops', async () => {
  const preview = tv.c.read(channelPreview)
  await preview.preview(1, false)
  tv.engine.start()
  setSleepTimer(tv.c, 30)
  minutes(30)
  expect(preview.state.status).toBe('idle')
})
