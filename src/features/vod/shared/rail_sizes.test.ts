import { expect, test } from 'vitest'
import { posterTileWidth } from './rail_sizes.ts'

const television = { television: true, width: 1920, height: 1080 }
const phone = { television: false, width: 390, height: 844 }

test.each([
  ['a television fills its width with ten', television, 25, 160.8],
  ['a smaller television has the same canvas', { ...television, width: 1280, height: 720 }, 25, 160.8],
  ['a television makes seven larger', television, 7, 240],
  ['a single one is no higher than its place', television, 1, 307.5],
  ['an upright phone shows a part of the third', phone, 25, 122.9],
  ['a phone on its side keeps them low', { ...phone, width: 844, height: 390 }, 25, 106.7],
])('posters in a rail: %s', (_, screen, count, width) => {
  expect(posterTileWidth(screen, count, 200)).toBeCloseTo(width, 0)
})
