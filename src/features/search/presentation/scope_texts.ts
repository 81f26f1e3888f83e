import { defineTexts } from '../../../core/translations/languages.ts'

export const scopeTexts = defineTexts({
  all: { en: 'All', fr: 'Tout', es: 'Todo', ar: 'الكل' },
})
