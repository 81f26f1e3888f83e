import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PreferenceValue } from '../../../core/settings/preferences.ts'
import { fixtureSettings } from '../../../core/settings/fixture_settings.ts'
import { PinAttempts, pinLockoutMs } from './pin_attempts.ts'
import { PinEntry } from './pin_entry.ts'
import { hashPin, verifyPin } from './pin_record.ts'

const known = '$pbkdf2-sha256$1000$AAECAwQFBgcICQoLDA0ODw==$H1lNpuv96fKe6e8hslA2tjXqQKkvHOZambDGCdFuzGA='
const otherAlphabet = '$pbkdf2-sha256$1$+/+/+/+/+/+/+/+/+/+/+w==$a+CXbV/4I0mtT+qKgDZWljCVdIUet/djxQUFttZIQR0='

test.each([
  { what: 'its PIN', pin: '0007', record: known, fits: true },
  { what: 'another PIN', pin: '0008', record: known, fits: false },
  { what: 'its PIN, in the other alphabet', pin: '0001', record: otherAlphabet, fits: true },
  { what: 'nothing', pin: '', record: '', fits: false },
  { what: 'a record of another kind', pin: '0007', record: known.replace('sha256', 'sha1'), fits: false },
  { what: 'a record with a field too many', pin: '0007', record: `${known}$`, fits: false },
  { what: 'a record that was cut off', pin: '0007', record: known.slice(0, -3), fits: false },
  { what: 'a record without a key', pin: '0007', record: known.slice(0, known.lastIndexOf('$') + 1), fits: false },
  { what: 'a record without rounds', pin: '0007', record: known.replace('1000', ''), fits: false },
])('a PIN against $what: $fits', async ({ pin, record, fits }) => {
  expect(await verifyPin(pin, record)).toBe(fits)
})

test('a stored PIN is another text each time, and fits', async () => {
  const [one, other] = await Promise.all([hashPin('1234'), hashPin('1234')])
  expect(one).toMatch(/^\$pbkdf2-sha256\$100000\$[\w-]{22}==\$[\w-]{43}=$/)
  expect(one).not.toBe(other)
  expect([await verifyPin('1234', one), await verifyPin('1243', other)]).toEqual([true, false])
})

test('each wrong PIN from the fifth on costs twice the time, up to a quarter of an hour', () => {
  expect([4, 5, 6, 7, 8, 9, 10, 99].map((failures) => pinLockoutMs(failures) / 1000)).toEqual([
    0, 30, 60, 120, 240, 480, 900, 900,
  ])
})

let stored: Record<string, PreferenceValue>
let accepted: string[]
beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('reportError', (error: unknown) => {
    throw error
  })
  stored = {}
  accepted = []
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** The pad as it is after the program has started again. */
async function openPad() {
  const attempts = new PinAttempts(await fixtureSettings(stored))
  const entry = new PinEntry({ attempts, verify: async (pin) => pin === '1234' }, (pin) => accepted.push(pin))
  const close = entry.start()
  const enter = async (digits: string) => {
    for (const digit of digits) entry.type(digit)
    await vi.advanceTimersByTimeAsync(100)
  }
  return { entry, enter, close }
}

test('a lock-out refuses every digit, outlives a restart and a clock that was set back, and ends', async () => {
  const first = await openPad()
  for (let i = 0; i < 5; i++) await first.enter('0000')
  expect(first.entry.state).toMatchObject({ digits: '', isWrong: true })
  first.close()

  const { entry, enter } = await openPad()
  expect(Math.ceil(entry.state.lockedForMs / 1000)).toBe(30)
  await enter('1234')
  expect([entry.state.digits, accepted]).toEqual(['', []])
  await vi.advanceTimersByTimeAsync(30_000)
  expect(entry.state.lockedForMs).toBe(0)
  await enter('0000')
  expect(Math.ceil(entry.state.lockedForMs / 1000)).toBe(60)

  vi.setSystemTime(Date.now() - 7_200_000)
  expect((await openPad()).entry.state.lockedForMs).toBe(900_000)
  await vi.advanceTimersByTimeAsync(901_000)
  await enter('1234')
  expect([accepted, stored]).toEqual([['1234'], {}])
})

test('a try has counted before anybody knows whether it was right', async () => {
  const settings = await fixtureSettings(stored)
  const answers = Promise.withResolvers<boolean>()
  const entry = new PinEntry({ attempts: new PinAttempts(settings), verify: () => answers.promise }, () => {})
  entry.start()
  for (const digit of '0000') entry.type(digit)
  await vi.advanceTimersByTimeAsync(100)
  expect([entry.state.isChecking, stored['parental.pin_failures_v1']]).toEqual([true, 1])
})

test('the last digit can be taken back before it counts, and a fifth is none', async () => {
  const { entry, enter } = await openPad()
  for (const digit of '12355') entry.type(digit)
  entry.erase()
  await enter('4')
  expect(accepted).toEqual(['1234'])
})
