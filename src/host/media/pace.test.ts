import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Pace } from './pace.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

for (const { what, partMs, pauseMs, isTooSlow } of [
  { what: 'a part of a second in a second and a half', partMs: 1500, pauseMs: 0, isTooSlow: true },
  { what: 'as fast as it plays', partMs: 1000, pauseMs: 0, isTooSlow: false },
  { what: 'for a reader that pauses', partMs: 200, pauseMs: 1500, isTooSlow: false },
]) {
  test(`a stream comes too slowly: ${what}`, () => {
    const pace = new Pace()
    const found = Array.from({ length: 20 }, (_, seconds) => {
      vi.advanceTimersByTime(partMs)
      const isSlow = pace.isTooSlow(seconds)
      vi.advanceTimersByTime(pauseMs)
      pace.goOn()
      return isSlow
    })
    expect(found.includes(true)).toBe(isTooSlow)
  })
}
