import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import { fixturePlayer } from '../../playback/application/fixture_player.ts'
import { channelPreview, paneController } from '../../playback/application/players.ts'
import { setSleepTimer, sleepMinutesLeft } from './sleep_timer.ts'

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

test.each([
  { what: 'the same channel pauses as soon as it plays', next: 'news', phase: 'paused' },
  { what: 'another one is watched by somebody who is awake', next: 'sport', phase: 'playing' },
] as const)('it ends while a stream opens: $what', async ({ next, phase }) => {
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
