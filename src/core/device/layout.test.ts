import { expect, test } from 'vitest'
import * as layout from './layout.ts'

test.each([
  [true, 960, 540, ['isTvLayout']],
  [true, 1366, 500, ['isTvLayout']],
  [true, 1920, 500, ['isNarrowLayout', 'isNarrowLandscape', 'isPhoneLayout']],
  [true, 959, 540, ['isNarrowLayout', 'isNarrowLandscape', 'isPhoneLayout']],
  [true, 959, 600, ['isWideLayout']],
  [false, 960, 600, ['isWideLayout']],
  [false, 599, 960, ['isNarrowLayout', 'isNarrowPortrait', 'isPhoneLayout']],
  [false, 599, 599, ['isNarrowLayout']],
])('television: %s, %i x %i: %j', (television, width, height, expected) => {
  const fitting = Object.entries(layout).filter(([, test]) => test({ television, width, height }))
  expect(fitting.map(([name]) => name).toSorted()).toEqual(expected.toSorted())
})
