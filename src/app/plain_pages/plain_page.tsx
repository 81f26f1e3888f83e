import { defineTexts } from '../../core/translations/languages.ts'
import type { SectionId } from '../../ui/backdrop/section_accents.ts'
import { StatusPanel } from '../../ui/controls/status_panel.tsx'
import type { IconName } from '../../ui/icons/glyphs.ts'
import { useLanguage } from '../../ui/language.ts'
import { SecondaryPageFrame } from '../../ui/layout/secondary_page_frame.tsx'

const pages = {
  catchup: { section: 'catchup', icon: 'noRecents' },
  hiddenCategories: { section: 'settings', icon: 'hidden' },
  favorites: { section: 'favorites', icon: 'noFavorites' },
  recents: { section: 'recents', icon: 'noRecents' },
  recordings: { section: 'recordings', icon: 'noRecordings' },
  search: { section: 'search', icon: 'nothingFound' },
} satisfies Record<string, { section: SectionId; icon: IconName }>

/** Stands where a screen is still to be built. */
export function PlainPage({ name }: { name: keyof typeof pages; /** What the screen will get. */ args?: unknown }) {
  const text = texts(useLanguage())
  const { section, icon } = pages[name]
  return (
    <SecondaryPageFrame section={section} title={text[name]}>
      <StatusPanel icon={icon} title={text.comingSoon} />
    </SecondaryPageFrame>
  )
}

export const pageNames = {
  catchup: { en: 'Catch-up', fr: 'Replay', es: 'Diferido', ar: 'المشاهدة المؤجلة' },
  settings: { en: 'Settings', fr: 'Réglages', es: 'Ajustes', ar: 'الإعدادات' },
  hiddenCategories: {
    en: 'Hidden categories',
    fr: 'Catégories masquées',
    es: 'Categorías ocultas',
    ar: 'الفئات المخفية',
  },
  favorites: { en: 'Favorites', fr: 'Favoris', es: 'Favoritos', ar: 'المفضلة' },
  recents: { en: 'Recently watched', fr: 'Vus récemment', es: 'Vistos recientemente', ar: 'شوهدت مؤخرًا' },
  recordings: { en: 'Recordings', fr: 'Enregistrements', es: 'Grabaciones', ar: 'التسجيلات' },
  search: { en: 'Search', fr: 'Recherche', es: 'Búsqueda', ar: 'بحث' },
  guide: { en: 'Guide', fr: 'Guide', es: 'Guía', ar: 'الدليل' },
  movies: { en: 'Movies', fr: 'Films', es: 'Películas', ar: 'الأفلام' },
  series: { en: 'Series', fr: 'Séries', es: 'Series', ar: 'المسلسلات' },
}

const texts = defineTexts({
  ...pageNames,
  comingSoon: { en: 'Coming soon', fr: 'Bientôt disponible', es: 'Muy pronto', ar: 'قريبًا' },
})
