import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PreferencesService, PreferenceValue } from '../core/settings/preferences.ts'
import { PinEntry } from '../features/parental/application/pin_entry.ts'
import { PinAttempts, pinLockoutMs } from './pin_attempts.ts'

test('each wrong PIN from the fifth on costs twice the time, up to a quarter of an hour', () => {
  expect([4, 5, 6, 7, 8, 9, 10, 99].map((failures) => pinLockoutMs(failures) / 1000)).toEqual([
    0, 30, 60, 120, 240, 480, 900, 900,
  ])
})

let stored: Map<string, PreferenceValue>
let canWrite: boolean
let machineStartedAt: number
let accepted: string[]
beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('reportError', (error: unknown) => {
    throw error
  })
  stored = new Map()
  canWrite = true
  machineStartedAt = performance.now() - 3_600_000
  accepted = []
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const preferences: PreferencesService = {
  readAll: async () => Object.fromEntries(stored),
  write: async (key, value) => canWrite && Boolean(stored.set(key, value)),
  remove: async (key) => canWrite && (stored.delete(key), true),
  listen: async () => {},
}
const startHost = () => new PinAttempts(preferences, () => performance.now() - machineStartedAt)

/** Opens the PIN pad as a page does that has just been loaded. */
async function openPad(attempts: PinAttempts) {
  const entry = new PinEntry({ attempts, verify: (pin) => pin === '1234' }, (pin) => accepted.push(pin))
  entry.start()
  await vi.advanceTimersByTimeAsync(0)
  const enter = async (digits: string) => {
    for (const digit of digits) entry.type(digit)
    await vi.advanceTimersByTimeAsync(100)
  }
  return { entry, enter, lockedSeconds: () => Math.ceil(entry.state.lockedForMs / 1000) }
}

test('a lock-out refuses every digit, outlives restarts and every change of the clock, and ends', async () => {
  const first = await openPad(startHost())
  for (let i = 0; i < 5; i++) await first.enter('0000')
  expect(first.entry.state).toMatchObject({ digits: '', isWrong: true })

  vi.setSystemTime(Date.now() + 86_400_000)
  const { entry, enter, lockedSeconds } = await openPad(startHost())
  expect(lockedSeconds()).toBe(30)
  await enter('1234')
  expect([entry.state.digits, accepted]).toEqual(['', []])
  vi.setSystemTime(Date.now() - 7 * 86_400_000)
  await vi.advanceTimersByTimeAsync(30_000)
  expect(lockedSeconds()).toBe(0)
  await enter('0000')
  expect(lockedSeconds()).toBe(60)

  // After a restart of the machine only the time since then counts: 10 of the 60 seconds.
  machineStartedAt = performance.now() - 10_000
  const last = await openPad(startHost())
  expect(last.lockedSeconds()).toBe(50)
  await vi.advanceTimersByTimeAsync(51_000)
  await last.enter('1234')
  expect([accepted, stored.size]).toEqual([['1234'], 0])
})

test('while nothing can be written, wrong PINs count through each reload of the page', async () => {
  canWrite = false
  const attempts = startHost()
  for (let i = 0; i < 5; i++) await (await openPad(attempts)).enter('0000')
  const { enter, lockedSeconds } = await openPad(attempts)
  expect(lockedSeconds()).toBe(30)
  await enter('1234')
  expect(accepted).toEqual([])
})

test('whoever is faster than the news of a lock-out gets no try', async () => {
  const attempts = startHost()
  for (let i = 0; i < 5; i++) expect(await attempts.countFailure()).toBe(true)
  expect(await attempts.countFailure()).toBe(false)
  await vi.advanceTimersByTimeAsync(30_000)
  expect(await attempts.countFailure()).toBe(true)
})

test('a lock-out that has ended stays ended when the machine starts anew', async () => {
  const attempts = startHost()
  for (let i = 0; i < 5; i++) await attempts.countFailure()
  // The lock-out ends even if nobody asks how long it still lasts.
  await vi.advanceTimersByTimeAsync(31_000)
  machineStartedAt = performance.now()
  const next = startHost()
  expect(await next.lockedForMs()).toBe(0)
  expect([await next.countFailure(), await next.lockedForMs()], 'wrong PINs still count').toEqual([true, 60_000])
})
