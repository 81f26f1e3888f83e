import { expect, test } from 'vitest'
import { formatClockTime } from './clock.ts'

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
