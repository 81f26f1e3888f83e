import { defineTexts } from '../../../core/translations/languages.ts'

export const scopeTexts = defineTexts({
  all: { en: 'All', fr: 'Tout', es: 'Todo', ar: 'الكل' },
  channels: { en: 'Channels', fr: 'Chaînes', es: 'Canales', ar: 'القنوات' },
  movies: { en: 'Movies', fr: 'Films', es: 'Películas', ar: 'الأفلام' },
  series: { en: 'Series', fr: 'Séries', es: 'Series', ar: 'المسلسلات' },
})
