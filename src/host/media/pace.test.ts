import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Pace } from './pace.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

for (const { what, partMs, pauseMs = 0, waitMs = 0, isTooSlow } of [
  { what: 'a part of a second in a second and a half', partMs: 1500, isTooSlow: true },
  { what: 'as fast as it plays', partMs: 1000, isTooSlow: false },
  { what: 'for a reader that pauses', partMs: 200, pauseMs: 1500, isTooSlow: false },
  { what: 'of what comes too slowly itself', partMs: 1500, waitMs: 1300, isTooSlow: false },
]) {
  test(`a stream comes too slowly: ${what}`, () => {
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
