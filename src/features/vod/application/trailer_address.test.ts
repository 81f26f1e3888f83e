/*
 * Runs `trailerAddress` on a table of inputs: padded video ids become watch addresses, web
 * addresses stay unchanged, and the rest gives null.
 */
import { expect, test } from 'vitest'
import { trailerAddress } from './trailer_address.ts'

test.each([
  [' a-B_3456789 ', 'https://www.youtube.com/watch?v=a-B_3456789'],
  ['https://films.test/trailer?id=1', 'https://films.test/trailer?id=1'],
  ['a-B_34567890', null],
  ['file:///etc/passwd', null],
  ['', null],
  [null, null],
])('the trailer %j opens at %j', (trailer, address) => {
  expect(trailerAddress(trailer)).toBe(address)
})
