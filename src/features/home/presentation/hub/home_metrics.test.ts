import { expect, test } from 'vitest'
import { televisionMetrics } from '../../../../ui/layout/layout_metrics.tsx'
import { fitHomeMetrics, phoneMargins } from './home_metrics.ts'

const none = { left: 0, top: 0, right: 0, bottom: 0 }
const sideways = { television: false, width: 800, height: 400 }
const upright = { television: false, width: 400, height: 800 }

test.each([
  ['sideways', sideways, none, { inline: 16, top: 4, bottom: 4 }],
  ['sideways beside a camera', sideways, { ...none, left: 30 }, { inline: 22, top: 4, bottom: 4 }],
  ['upright', upright, none, { inline: 4, top: 8, bottom: 8 }],
  ['upright below a camera', upright, { ...none, top: 40 }, { inline: 4, top: 36, bottom: 8 }],
  [
    'on a tablet',
    { television: false, width: 1000, height: 800 },
    { ...none, left: 30 },
    { inline: 0, top: 0, bottom: 0 },
  ],
])('what the hub keeps free %s', (_, screen, cutout, margins) => {
  expect(phoneMargins(screen, cutout)).toEqual(margins)
})

test('a lower television gets smaller tiles, and titles that can still be read', () => {
  expect(fitHomeMetrics(televisionMetrics, { width: 1920, height: 1080 })).toBe(televisionMetrics)
  const { tileBandHeight, titleSize, pageInset } = fitHomeMetrics(televisionMetrics, { width: 1920, height: 540 })
  expect([Math.round(tileBandHeight), titleSize, pageInset]).toEqual([250, 30, televisionMetrics.pageInset])
})
