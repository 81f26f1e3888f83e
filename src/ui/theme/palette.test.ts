import { expect, test } from 'vitest'
import { themeModes } from '../../core/settings/app_settings.ts'
import { contrastRatio, mixColours } from './contrast.ts'
import { paletteForMode } from './palette.ts'

test.each(themeModes)('words in the accent colour are readable on its own tint: %s', (mode) => {
  // The accent colours that the settings offer, and others that an older installation may hold.
  const accents = ['ff6a2b', 'e5484d', 'e8a93a', '39bc6d', '31c4b5', '4a90e2', '8b6fe0', 'e0609e', 'ffffff', '000000']
  const ratios = accents.flatMap((hex) => {
    const { accentText, accent, background, surface, surfaceRaised } = paletteForMode(mode, Number(`0xff${hex}`))
    return [background, surface, surfaceRaised].map((colour) =>
      contrastRatio(accentText, mixColours(colour, accent, 0.12)),
    )
  })
  expect(Math.min(...ratios)).toBeGreaterThan(4.45)
  expect(contrastRatio('#ffffff', '#767676')).toBeCloseTo(4.54, 2)
})
