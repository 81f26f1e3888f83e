import { expect, test } from 'vitest'
import { touchTargets } from './touch_targets.ts'

/** The touch targets of tiles that stand side by side and have these widths. */
function targets(...widths: number[]) {
  let end = 0
  const places = widths.map((width) => ({ start: end, end: (end += width) }))
  return touchTargets(places, { start: 0, end }).map((place) => place && [place.start, place.end])
}

test.each<[string, number[], (number[] | null)[]]>([
  ['takes from its wide neighbours', [200, 10, 200], [null, [183, 227], null]],
  ['takes all from the one that has some', [48, 10, 200], [null, [46, 90], null]],
  ['begins with the row', [10, 200], [[0, 44], null]],
  ['leaves the other narrow one its half of the gap', [200, 10, 10, 200], [null, [166, 210], [210, 254], null]],
])('a programme too short for a finger %s', (_, widths, expected) => {
  expect(targets(...widths)).toEqual(expected)
})
