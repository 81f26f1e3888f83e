import { expect, test } from 'vitest'
import { airState, isCatchupAvailable } from './programme_air.ts'

const at = (hour: number) => new Date(hour * 3_600_000)

test('a programme is on from its start, and over at its stop', () => {
  const states = [19.9, 20, 20.4, 20.5].map((hour) => airState({ start: at(20), stop: at(20.5) }, at(hour)))
  expect(states).toEqual(['future', 'live', 'live', 'past'])
})

const day = 24
test.each([
  ['just as old as the archive', true, 3 * day, 0, true],
  ['a minute older', true, 3 * day, 1 / 60, false],
  ['of an archive without a limit', true, 0, 5 * day, true],
  ['of a channel without one', false, 3 * day, 0, false],
])('catch-up for a programme %s', (_, tvArchive, hours, older, isThere) => {
  const now = at(1000)
  const channel = { tvArchive, tvArchiveDuration: hours * 3_600_000 }
  expect(isCatchupAvailable(channel, { start: at(1000 - hours - older) }, now)).toBe(isThere)
})
