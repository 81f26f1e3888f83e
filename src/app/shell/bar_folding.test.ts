import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { BarFolding } from './bar_folding.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function makeBar(isSideways: boolean) {
  const shown: string[] = []
  return {
    shown,
    bar: new BarFolding(
      () => isSideways,
      (state) => shown.push(state),
    ),
  }
}
const byFinger = { isAtTop: false, byFinger: true }

test('upright, a finger that moves on through a list folds the bar, and turning round brings it back', () => {
  const { shown, bar } = makeBar(false)
  bar.scrolled(500, { isAtTop: false, byFinger: false })
  bar.scrolled(24, byFinger)
  expect(shown).toEqual([])
  bar.scrolled(1, byFinger)
  bar.scrolled(-1, byFinger)
  bar.scrolled(24, byFinger)
  expect(shown).toEqual(['compact', 'full'])
  bar.scrolled(1, byFinger)
  bar.scrolled(3, { isAtTop: true, byFinger: false })
  expect(shown).toEqual(['compact', 'full', 'compact', 'full'])
})

test('sideways the bar disappears, and comes back when the list has rested', () => {
  const { shown, bar } = makeBar(true)
  bar.scrolled(30, byFinger)
  bar.scrollEnded()
  vi.advanceTimersByTime(1100)
  bar.scrolled(30, byFinger)
  bar.scrollEnded()
  vi.advanceTimersByTime(1100)
  expect(shown).toEqual(['hidden'])
  vi.advanceTimersByTime(200)
  expect(shown).toEqual(['hidden', 'full'])
})
