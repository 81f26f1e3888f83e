import { expect, test } from 'vitest'
import { groundHiding } from './logo_ground.ts'

const clear = [0, 0, 0, 0]
const black = [12, 12, 16, 255]
const white = [255, 255, 255, 255]
const red = [220, 30, 40, 255]
const navy = [10, 42, 107, 255]

test.each([
  { logo: 'black letters', pixels: [clear, black, black, clear], hidden: 'dark' },
  { logo: 'navy letters with a red dot', pixels: [clear, navy, navy, navy, red], hidden: 'dark' },
  { logo: 'white letters', pixels: [clear, white, white, clear], hidden: 'light' },
  { logo: 'black and white letters', pixels: [clear, black, white, clear], hidden: null },
  { logo: 'red letters', pixels: [clear, red, red, clear], hidden: null },
  { logo: 'white letters on a black square of its own', pixels: [black, black, white, black], hidden: null },
  { logo: 'nothing', pixels: [clear, clear], hidden: null },
])('$logo can’t be seen on: $hidden', ({ pixels, hidden }) => {
  expect(groundHiding(pixels.flat())).toBe(hidden)
})
