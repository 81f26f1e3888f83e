import { expect, test } from 'vitest'
import { withoutOverlaps } from './guide_programmes.ts'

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
