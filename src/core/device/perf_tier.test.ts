import { expect, test } from 'vitest'
import { classifyPerfTier, parsePerfTier } from './perf_tier.ts'

test.each([
  ['too few frames', Array<number>(19).fill(1), 'medium'],
  ['a median of 7999', [...Array<number>(10).fill(900_000), ...Array<number>(11).fill(7999)], 'high'],
  ['an upper median of 8000', [...Array<number>(10).fill(7999), ...Array<number>(10).fill(8000)], 'medium'],
  ['a median of 20000', Array<number>(20).fill(20_000), 'low'],
])('%s', (_, frameTimes, tier) => {
  expect(classifyPerfTier(frameTimes)).toBe(tier)
})

test('a stored tier counts for its own build only', () => {
  expect(
    ['high|57', 'high|56', 'High|57', 'high|57|', 'high', null].map((stored) => parsePerfTier(stored, '57')),
  ).toEqual(['high', ...Array<null>(5).fill(null)])
})
