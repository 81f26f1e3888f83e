import { expect, onTestFinished, test, vi } from 'vitest'
import { fixtureRuntime } from './node/fixture_runtime.ts'
import { isClockRight } from './right_clock.ts'

test.each([
  { when: 'nobody tells, and it is later than all that was written', isSet: null, hours: 0, isRight: true },
  { when: 'nobody tells, and something was written later', isSet: null, hours: -1, isRight: false },
  { when: 'the network has still to set it', isSet: false, hours: 0, isRight: false },
  { when: 'the network has set it, after it had been ahead', isSet: true, hours: -1, isRight: true },
])('a clock is right: $isRight, where $when', async ({ isSet, hours, isRight }) => {
  await using runtime = await fixtureRuntime()
  const { database, platform } = runtime
  const now = new Date()
  await database.playlists.insertPlaylist({
    name: 'TV',
    kind: 'm3u_url',
    userAgent: '',
    createdAt: now,
    updatedAt: now,
  })
  vi.useFakeTimers({ toFake: ['Date'], now: now.getTime() + hours * 3_600_000 })
  onTestFinished(() => void vi.useRealTimers())
  vi.spyOn(platform.device, 'isClockSet').mockResolvedValue(isSet)
  expect(await isClockRight(runtime)).toBe(isRight)
})
