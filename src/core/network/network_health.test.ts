import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { NetworkHealthMonitor, type NetworkHealth } from './network_health.ts'

const second = 1000
let probes: number[]
let isReachable: boolean
let monitor: NetworkHealthMonitor
let told: NetworkHealth[]
const stop = new AbortController()

beforeEach(async () => {
  vi.useFakeTimers({ now: 0 })
  probes = []
  told = []
  isReachable = false
  monitor = new NetworkHealthMonitor(async () => {
    probes.push(Date.now() / second)
    return isReachable
  })
  monitor.listen((health) => told.push(health), stop.signal).catch(expect.unreachable)
})
afterEach(() => void vi.useRealTimers())

async function fail(times: number) {
  for (let i = 0; i < times; i++) await monitor.reportFailure('socketError')
}

test('failures in a row lead to offline, a success back; what servers answer is no failure', async () => {
  await fail(2)
  await monitor.reportFailure('httpStatus')
  await monitor.reportSuccess()
  await fail(3)
  expect(told).toEqual(['online', 'degraded', 'online', 'degraded', 'offline'])
})

test('a host counts once in five minutes, whatever the clock on the wall does, or again after it has worked', async () => {
  for (let i = 0; i < 10; i++) await monitor.reportHostFailure('dead', 'connectTimeout')
  expect(told.at(-1)).toBe('online')
  vi.setSystemTime(-3600 * second)
  vi.advanceTimersByTime(300 * second)
  await monitor.reportHostFailure('dead', 'connectTimeout')
  expect(told.at(-1)).toBe('degraded')
  await monitor.reportHostSuccess('dead')
  await monitor.reportHostFailure('dead', 'connectTimeout')
  await monitor.reportHostFailure('other', 'connectTimeout')
  expect(told.at(-1)).toBe('degraded')
})

test('while offline it asks ever more seldom, until the network answers', async () => {
  await fail(3)
  await vi.advanceTimersByTimeAsync(1300 * second)
  expect(probes).toEqual([20, 60, 140, 300, 600, 900, 1200])
  isReachable = true
  await vi.advanceTimersByTimeAsync(300 * second)
  expect(told.at(-1)).toBe('online')
  await vi.advanceTimersByTimeAsync(3600 * second)
  expect(probes).toHaveLength(8)
})

test('it does not ask while nobody looks, but at once when somebody does again', async () => {
  const hidden = new AbortController()
  await fail(3)
  const suspended = monitor.suspendProbes(hidden.signal)
  await vi.advanceTimersByTimeAsync(100 * second)
  expect(probes).toEqual([])
  hidden.abort()
  await suspended
  await vi.advanceTimersByTimeAsync(0)
  expect(probes).toEqual([100])
  await vi.advanceTimersByTimeAsync(40 * second)
  expect(probes).toEqual([100, 140])
})

test('all who ask at the same time share one probe', async () => {
  isReachable = true
  expect(await Promise.all([monitor.probeOnce(), monitor.probeOnce()])).toEqual([true, true])
  expect(probes).toHaveLength(1)
})
