import { afterEach, beforeEach, expect, test, vi } from 'vitest'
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

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('reportError', (error: unknown) => {
    throw error
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('a try has counted before anybody knows whether it was right', async () => {
  const answers = Promise.withResolvers<boolean>()
  const attempts = { lockedForMs: async () => 0, countFailure: vi.fn(async () => true), forget: async () => {} }
  const entry = new PinEntry({ attempts, verify: () => answers.promise }, () => {})
  entry.start()
  for (const digit of '0000') entry.type(digit)
  await vi.advanceTimersByTimeAsync(100)
  expect([entry.state.isChecking, attempts.countFailure.mock.calls.length]).toEqual([true, 1])
})

test('the last digit can be deleted before the PIN is checked, and a fifth is ignored', async () => {
  const accepted: string[] = []
  const entry = new PinEntry({ verify: (pin) => pin === '1234' }, (pin) => accepted.push(pin))
  entry.start()
  for (const digit of '12355') entry.type(digit)
  entry.erase()
  entry.type('4')
  await vi.advanceTimersByTimeAsync(100)
  expect(accepted).toEqual(['1234'])
})
