import { expect, test } from 'vitest'
import type { ThemeMode } from '../../../core/settings/app_settings.ts'
import { accentColours, accentContrast, contrastGrade } from './accent_colours.ts'
import { nearestGuideInterval } from './guide_intervals.ts'
import { appearanceLayout, settingsLayout, swatchColumns } from './settings_layout.ts'

test.each([
  { hours: 1, choice: 'h1' },
  { hours: 2, choice: 'h1' },
  { hours: 9, choice: 'h6' },
  { hours: 30, choice: 'daily' },
])('a guide that may get $hours hours old is refreshed by the nearest choice', ({ hours, choice }) => {
  expect(nearestGuideInterval(hours * 3_600_000)).toBe(choice)
})

test('there is a pane beside the rows where both have room', () => {
  const tablet = settingsLayout({ television: false, width: 1280, height: 720 })
  expect(tablet.railWidth).toBeCloseTo(221.17, 1)
  expect([tablet.columnWidth, tablet.panelWidth].map(Math.round)).toEqual([513, 412])
  const small = settingsLayout({ television: false, width: 1000, height: 700 })
  expect(small.panelWidth).toBe(0)
  // The appearance page has a pane on smaller screens too.
  expect(appearanceLayout(small).panelWidth).toBeGreaterThan(250)
  expect([1000, 260, 20].map(swatchColumns)).toEqual([8, 4, 2])
})

test.each<[ThemeMode, string, string, string | null]>([
  ['dark', 'ember', '6.9', 'AA'],
  ['light', 'amber', '1.9', null],
])('how well a colour stands out: %s, %s', (mode, name, ratio, grade) => {
  const [againstPage] = accentContrast(mode, accentColours[name as keyof typeof accentColours])
  expect([againstPage.toFixed(1), contrastGrade(againstPage)]).toEqual([ratio, grade])
})
