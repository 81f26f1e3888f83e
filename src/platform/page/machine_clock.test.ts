import { expect, onTestFinished, test, vi } from 'vitest'
import { steadyNow } from '../../core/steady_clock.ts'
import { followMachineClock } from './machine_clock.ts'

test('the page’s clock goes on while the machine sleeps, and nobody sets it', async () => {
  vi.useFakeTimers({ now: 0 })
  onTestFinished(() => void vi.useRealTimers())
  let sleptMs = 5000
  const startedAt = performance.now()
  const uptimeMs = async () => performance.now() - startedAt + sleptMs
  await followMachineClock({ uptimeMs })
  const leap = async (ms: number) => {
    vi.setSystemTime(Date.now() + ms)
    await vi.advanceTimersByTimeAsync(10_000)
  }
  await leap(3_600_000)
  expect(steadyNow()).toBe(15_000)
  sleptMs += 600_000
  await leap(600_000)
  expect(steadyNow()).toBe(625_000)
})
