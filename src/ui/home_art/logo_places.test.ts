/*
 * Checks the arithmetic of the logo wall and the random swapping of its logos. The sizes are exact
 * expectations worked out from fixed boxes, while the swaps are run many times and judged by what
 * must hold whatever the random numbers are.
 */
import { expect, test } from 'vitest'
import { logoSize, placeLogoWall, swapOneIn } from './logo_places.ts'

// Rows reach the limits in turn. At 1920 x 300 the cell is capped at 92, so 306 / 98 gives 3 rows,
// and the 27 columns that would fit are cut to 12: 36 logos. At height 900 there are 8 rows, but
// 96 places are cut to 40. At 320 x 80 one row of 80 gets 6 columns.
test.each([
  [1920, 300, 50, { rows: 3, cell: 92, count: 36 }],
  [1920, 300, 7, { rows: 3, cell: 92, count: 7 }],
  [1920, 900, 50, { rows: 8, cell: 92, count: 40 }],
  [320, 80, 50, { rows: 1, cell: 80, count: 6 }],
])('a wall of %i x %i with %i logos', (width, height, logos, expected) => {
  expect(placeLogoWall({ width, height }, logos)).toEqual(expected)
})

test('very wide and very high logos are kept in shape', () => {
  expect(logoSize(100, 4)).toEqual(logoSize(100, 2.4))
  // An aspect of 0.1 counts as 0.74, and the height can't exceed the cell: 100 high and 74 wide.
  expect(logoSize(100, 0.1)).toEqual({ width: 74, height: 100 })
})

test('logos take turns: each is there once, and the first one stays', () => {
  const all = [...Array(10).keys()]
  let order = all
  const seen = new Set<number>()
  for (let i = 0; i < 200; i++) {
    order = swapOneIn(order, 4)
    expect(order[0]).toBe(0)
    for (const one of order.slice(0, 4)) seen.add(one)
  }
  // Swaps only exchange places, so sorting must give back the ten numbers with none lost or
  // doubled.
  expect(order.toSorted((a, b) => a - b)).toEqual(all)
  expect(seen.size).toBe(10)
  // With all ten in view there is nothing to swap, and `toBe` demands the very same array, not a
  // copy.
  expect(swapOneIn(all, 10)).toBe(all)
})
