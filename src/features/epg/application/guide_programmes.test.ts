import { expect, test } from 'vitest'
import { withoutOverlaps } from './guide_programmes.ts'
import { isCatchupAvailable } from './programme_air.ts'

const at = (hour: number) => new Date(hour * 3_600_000)

test('where programmes overlap, the first ends as the second begins', () => {
  const programmes = [
    [10, 12],
    [11, 11.5],
    [20, 21],
    [20, 22],
    [22, 23],
  ].map(([start, stop], id) => ({ id, start: at(start!), stop: at(stop!) }))
  expect(withoutOverlaps(programmes).map(({ id, stop }) => [id, stop.getTime() / 3_600_000])).toEqual([
    [0, 11],
    [1, 11.5],
    [2, 21],
    [4, 23],
  ])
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
