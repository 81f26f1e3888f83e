import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { callAt } from './wall_clock.ts'

beforeEach(() => void vi.useFakeTimers({ now: 0 }))
afterEach(() => void vi.useRealTimers())

const days = 24 * 3_600_000

test('a time weeks away comes after a sleep too, in which no timer ran, and never twice', () => {
  const action = vi.fn()
  callAt(new Date(40 * days), action, new AbortController().signal)
  vi.advanceTimersByTime(60_000)
  expect(action).not.toHaveBeenCalled()
  vi.setSystemTime(40 * days + 1)
  vi.advanceTimersByTime(10_000)
  vi.advanceTimersByTime(60_000)
  expect(action).toHaveBeenCalledOnce()
})
