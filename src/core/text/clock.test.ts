import { expect, test } from 'vitest'
import { formatClockDuration, formatClockTime } from './clock.ts'

test.each([
  ['00:00', '12:00 AM', '12:00am', '12:00 ص'],
  ['09:07', '9:07 AM', '9:07am', '9:07 ص'],
  ['12:00', '12:00 PM', '12:00pm', '12:00 م'],
  ['23:59', '11:59 PM', '11:59pm', '11:59 م'],
])('%s', (time, twelveHours, compact, arabic) => {
  const date = new Date(`2024-01-31T${time}:30`)
  expect(formatClockTime(date, true)).toBe(time)
  expect(formatClockTime(date, false)).toBe(twelveHours)
  expect(formatClockTime(date, false, undefined, true)).toBe(compact)
  expect(formatClockTime(date, false, ['ص', 'م'], true)).toBe(arabic)
})

test.each([
  [59_900, undefined, '0:59'],
  [61_000, undefined, '1:01'],
  [3_599_000, undefined, '59:59'],
  [3_600_000, undefined, '1:00:00'],
  [307_000, 5_400_000, '0:05:07'],
  [-5000, undefined, '0:00'],
])('%i ms beside %s ms: %s', (durationMs, referenceMs, text) => {
  expect(formatClockDuration(durationMs, referenceMs)).toBe(text)
})
