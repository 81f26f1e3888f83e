import { expect, test } from 'vitest'
import { formatRatingText } from './rating_text.ts'

test.each([
  [null, null],
  [' ', null],
  ['0', null],
  ['0.04', null],
  ['-3', null],
  ['7', '7.0'],
  ['8,5', '8.5'],
  ['10', '10.0'],
  ['85', null],
  ['8.2 of 10', '8.2'],
  ['7/10', '7/10'],
  ['N/A', null],
  ['PG', null],
])('a rating of %s is shown as %s', (rating, shown) => {
  expect(formatRatingText(rating)).toBe(shown)
})
