import { expect, onTestFinished, test, vi } from 'vitest'
import { fixtureRuntime } from './node/fixture_runtime.ts'
import { setSteadyClock } from '../core/steady_clock.ts'
import { isClockRight, whenClockIsRight } from './right_clock.ts'

const hourMs = 3_600_000

/** A runtime with a playlist that was stored now. */
async function runtimeWithStamp() {
  const runtime = await fixtureRuntime()
  const now = new Date()
  const playlist = { name: 'TV', kind: 'm3u_url', userAgent: '', createdAt: now, updatedAt: now } as const
  await runtime.database.playlists.insertPlaylist(playlist)
  return runtime
}

test.each([
  { when: 'nobody tells, and it is later than all that was written', isSet: null, hours: 0, isRight: true },
  { when: 'nobody tells, and something was written later', isSet: null, hours: -1, isRight: false },
  { when: 'the network has still to set it', isSet: false, hours: 0, isRight: false },
  { when: 'the network has set it, after it had been ahead', isSet: true, hours: -1, isRight: true },
])('a clock is right: $isRight, where $when', async ({ isSet, hours, isRight }) => {
  await using runtime = await runtimeWithStamp()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + hours * hourMs })
  onTestFinished(() => void vi.useRealTimers())
  vi.spyOn(runtime.platform.device, 'isClockSet').mockResolvedValue(isSet)
  expect(await isClockRight(runtime)).toBe(isRight)
})

test.each([
  { when: 'nobody has set', from: -5, isRightAfter: 1 },
  { when: 'was set after half an hour', from: -5, setAfter: 0.5, isRightAfter: 1.5 },
  { when: 'has begun in the year 2000', from: -300_000, isRightAfter: Infinity },
])('a clock that $when, behind what was written, is right after $isRightAfter h', async (row) => {
  const { from, setAfter = Infinity, isRightAfter } = row
  await using runtime = await runtimeWithStamp()
  vi.useFakeTimers({ toFake: ['Date', 'performance', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  setSteadyClock(() => performance.now())
  vi.setSystemTime(Date.now() + from * hourMs)
  let isRight = false
  whenClockIsRight(runtime)
    .then(() => (isRight = true))
    .catch(() => {}) // `isRight` stays false
  let foundAfter = Infinity
  for (let hours = 0; hours < 3 && !isRight; hours += 0.1) {
    if (Math.abs(hours - setAfter) < 0.05) vi.setSystemTime(Date.now() + hourMs)
    await vi.advanceTimersByTimeAsync(0.1 * hourMs)
    if (isRight) foundAfter = hours + 0.1
  }
  if (isRightAfter === Infinity) expect(isRight).toBe(false)
  else expect(Math.abs(foundAfter - isRightAfter)).toBeLessThan(0.15)
  expect(runtime.database.read(({ playlists }) => playlists.newestStamp()) <= new Date()).toBe(isRight)
})
