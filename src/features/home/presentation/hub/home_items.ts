import { provider, state, type Ref } from '../../../../core/state/container.ts'
import { rested } from '../../../../core/state/sources.ts'
import { buttonTexts } from '../../../../core/translations/button_texts.ts'
import { defineLabels } from '../../../../core/translations/languages.ts'
import type { PaintedIconName } from '../../../../ui/icons/painted_icon.tsx'

export const homeTiles = ['live', 'movies', 'series'] as const
export type HomeTile = (typeof homeTiles)[number]

/** The sections in the rail beside the tiles, from top to bottom. Phones have them below, in another order. */
export const homeShortcuts = ['settings', 'playlists', 'catchup', 'favorites', 'guide', 'recordings'] as const
export const phoneShortcuts = ['guide', 'favorites', 'catchup', 'recordings', 'playlists', 'settings'] as const
export type HomeShortcut = (typeof homeShortcuts)[number] & PaintedIconName

export type HomeItem = HomeTile | HomeShortcut | 'search' | 'refresh'

/** The item that has the focus, or had it when the hub was left. Null while a notice has the focus. */
export const focusedHomeItem = state<HomeItem | null>('focusedHomeItem', 'movies')

/**
 * The focused item once no key has moved the focus for a moment. Colour, backdrop and caption follow it, since changing
 * them takes longer than moving the focus.
 */
export const restedHomeItem = provider('restedHomeItem', (ref: Ref<HomeItem | null>) =>
  rested(ref, ref.watch(focusedHomeItem), 150),
)

export const homeLabels = defineLabels({
  settings: buttonTexts.settings,
  live: { en: 'Live TV', fr: 'Direct', es: 'En vivo', ar: 'البث المباشر' },
  movies: { en: 'Movies', fr: 'Films', es: 'Cine', ar: 'أفلام' },
  series: { en: 'Series', fr: 'Séries', es: 'Series', ar: 'مسلسلات' },
  playlists: { en: 'Playlists', fr: 'Playlists', es: 'Listas', ar: 'قوائم التشغيل' },
  catchup: { en: 'Catch-up', fr: 'Replay', es: 'Diferido', ar: 'مؤجل' },
  favorites: { en: 'Favorites', fr: 'Favoris', es: 'Favoritos', ar: 'المفضّلة' },
  search: { en: 'Search', fr: 'Recherche', es: 'Buscar', ar: 'بحث' },
  guide: { en: 'Guide', fr: 'Guide', es: 'Guía', ar: 'الدليل' },
  recordings: { en: 'Recordings', fr: 'Enreg.', es: 'Grabaciones', ar: 'التسجيلات' },
  refresh: {
    en: 'Refresh channels',
    fr: 'Actualiser les chaînes',
    es: 'Actualizar canales',
    ar: 'تحديث القنوات',
  },
})
