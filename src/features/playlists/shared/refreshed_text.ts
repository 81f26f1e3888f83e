import { defineTexts, type Language } from '../../../core/translations/languages.ts'
import { relativeAgoText } from '../../../ui/relative_ago.ts'

/** How old a playlist's list is: "refreshed 3h ago". */
export function refreshedText(at: Date | null, language: Language): string {
  const text = texts(language)
  return at ? text.refreshed + relativeAgoText(at, language) : text.neverRefreshed
}

const texts = defineTexts({
  neverRefreshed: { en: 'never refreshed', fr: 'jamais actualisée', es: 'nunca actualizada', ar: 'لم تُحدَّث قط' },
  refreshed: { en: 'refreshed ', fr: 'actualisée ', es: 'actualizada ', ar: 'حُدِّثت ' },
})
