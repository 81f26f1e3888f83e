import { expect, test } from 'vitest'
import { springFrames } from './rail_reveal.ts'

test.each([
  ['opens', 0, 1, 0, 20],
  ['closes from half way against a fling', 0.5, 0, 3, 30],
])('the rail %s within its bounds, quickly, and ends in its place', (_, from, to, speed, mostFrames) => {
  const frames = springFrames(from, to, speed)
  expect([frames[0], frames.at(-1)]).toEqual([from, to])
  expect(frames.every((progress) => progress >= 0 && progress <= 1)).toBe(true)
  // After `mostFrames` nobody sees the rail move any more.
  expect(frames.findLastIndex((progress) => Math.abs(progress - to) > 0.02)).toBeLessThan(mostFrames)
  // A rail that was flung goes on in that direction for a moment.
  expect(frames[1]! > from).toBe(speed > 0 || to > from)
})
