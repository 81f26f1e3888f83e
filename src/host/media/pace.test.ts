import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Pace } from './pace.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

for (const { what, partMs, pauseMs = 0, waitMs = 0, isTooSlow } of [
  { what: 'a second of it takes a second and a half', partMs: 1500, isTooSlow: true },
  { what: 'it comes as fast as it plays', partMs: 1000, isTooSlow: false },
  { what: 'its reader pauses', partMs: 200, pauseMs: 1500, isTooSlow: false },
  { what: 'its provider is slow', partMs: 1500, waitMs: 1300, isTooSlow: false },
]) {
  test(`a stream is ${isTooSlow ? '' : 'not '}converted too slowly: ${what}`, () => {
    const pace = new Pace()
    const found = Array.from({ length: 20 }, (_, seconds) => {
      vi.advanceTimersByTime(partMs)
      const isSlow = pace.isTooSlow({ seconds, waitedMs: seconds * waitMs })
      vi.advanceTimersByTime(pauseMs)
      pace.goOn()
      return isSlow
    })
    expect(found.includes(true)).toBe(isTooSlow)
  })
}
