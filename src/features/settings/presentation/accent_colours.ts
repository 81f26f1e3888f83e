import type { ThemeMode } from '../../../core/settings/app_settings.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { contrastRatio } from '../../../ui/theme/contrast.ts'
import { paletteForMode } from '../../../ui/theme/palette.ts'

/** The accent colours as ARGB, in the order in which they are offered. */
export const accentColours = {
  ember: 0xffff6a2b,
  red: 0xffe5484d,
  amber: 0xffe8a93a,
  green: 0xff39bc6d,
  teal: 0xff31c4b5,
  blue: 0xff4a90e2,
  violet: 0xff8b6fe0,
  pink: 0xffe0609e,
} as const
export type AccentName = keyof typeof accentColours

/** The contrast of the colour with the page, and of a button's label with the colour. */
export function accentContrast(mode: ThemeMode, colour: number) {
  const { accent, background, onAccentAlt } = paletteForMode(mode, colour)
  return [contrastRatio(accent, background), contrastRatio(onAccentAlt, accent)] as const
}

/** The contrast's grade in the accessibility guidelines, or null when it is too low for either grade. */
export const contrastGrade = (ratio: number) => (ratio >= 7 ? 'AAA' : ratio >= 4.5 ? 'AA' : null)

export const accentNames = defineTexts<Record<AccentName, string>>({
  ember: { en: 'Ember', fr: 'Braise', es: 'Ascua', ar: 'جمري' },
  red: { en: 'Red', fr: 'Rouge', es: 'Rojo', ar: 'أحمر' },
  amber: { en: 'Amber', fr: 'Ambre', es: 'Ámbar', ar: 'كهرماني' },
  green: { en: 'Green', fr: 'Vert', es: 'Verde', ar: 'أخضر' },
  teal: { en: 'Teal', fr: 'Sarcelle', es: 'Turquesa', ar: 'فيروزي' },
  blue: { en: 'Blue', fr: 'Bleu', es: 'Azul', ar: 'أزرق' },
  violet: { en: 'Violet', fr: 'Violet', es: 'Violeta', ar: 'بنفسجي' },
  pink: { en: 'Pink', fr: 'Rose', es: 'Rosa', ar: 'وردي' },
})
