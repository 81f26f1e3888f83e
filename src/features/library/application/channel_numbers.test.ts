import { expect, test } from 'vitest'
import { findChannelByNumber } from './channel_numbers.ts'

/** Channels in the order of the list: favourites first. */
const shown = [
  { id: 9, sortOrder: 5, customNumber: null },
  { id: 4, sortOrder: 1, customNumber: null },
  { id: 3, sortOrder: 1, customNumber: null },
]

test.each([
  { number: 1, numbers: {}, id: 3 },
  { number: 3, numbers: {}, id: 9 },
  { number: 4, numbers: {}, id: undefined },
  { number: 0, numbers: {}, id: undefined },
  { number: 7, numbers: { 4: 7 }, id: 4 },
  { number: 1, numbers: { 4: 7 }, id: undefined },
  { number: 7, numbers: { 4: 7, 9: 7 }, id: 9 },
])('number $number where the user gave $numbers', ({ number, numbers, id }) => {
  const channels = shown.map((one) => ({ ...one, customNumber: (numbers as Record<number, number>)[one.id] ?? null }))
  expect(findChannelByNumber(channels, number)?.id).toBe(id)
})
