import { defineLabels } from '../../../core/translations/languages.ts'
import { movieDetailLocation, seriesDetailLocation } from '../../locations.ts'
import type { PlaybackSource } from '../../playback/application/playback_source.ts'

/**
 * The page to which Back leads: its name on buttons, and its address. The address is needed only if no page lies below
 * the player, such as after a link.
 */
export interface WayBack {
  readonly label: 'channels' | 'catchup' | 'movie' | 'movies' | 'episodes' | 'series' | 'recordings'
  readonly location: string
}

/** Finds where Back leads. The page of a film or series is known only once `source` is. */
export function wayBack(kind: PlaybackSource['kind'], source: PlaybackSource | null): WayBack {
  switch (kind) {
    case 'live':
      return { label: 'channels', location: '/live' }
    case 'catchup':
      return { label: 'catchup', location: '/catchup' }
    case 'movie': {
      if (source?.kind !== 'movie') return { label: 'movies', location: '/vod' }
      const { id: movieId, playlistId, providerStreamId } = source.movie
      return { label: 'movie', location: movieDetailLocation({ movieId, playlistId, providerStreamId }) }
    }
    case 'episode': {
      if (source?.kind !== 'episode') return { label: 'series', location: '/series' }
      const { id: seriesId, playlistId, providerSeriesId } = source.series
      return { label: 'episodes', location: seriesDetailLocation({ seriesId, playlistId, providerSeriesId }) }
    }
    case 'recording':
      return { label: 'recordings', location: '/recordings' }
  }
}

export const wayBackTexts = defineLabels<Record<WayBack['label'], string>>({
  channels: { en: 'Back to channels', fr: 'Retour aux chaînes', es: 'Volver a los canales', ar: 'العودة إلى القنوات' },
  catchup: { en: 'Back to catch-up', fr: 'Retour au replay', es: 'Volver al diferido', ar: 'العودة إلى المؤجل' },
  movie: { en: 'Back to movie', fr: 'Retour au film', es: 'Volver a la película', ar: 'العودة إلى الفيلم' },
  movies: { en: 'Back to movies', fr: 'Retour aux films', es: 'Volver a películas', ar: 'العودة إلى الأفلام' },
  episodes: {
    en: 'Back to episodes',
    fr: 'Retour aux épisodes',
    es: 'Volver a los episodios',
    ar: 'العودة إلى الحلقات',
  },
  series: { en: 'Back to series', fr: 'Retour aux séries', es: 'Volver a series', ar: 'العودة إلى المسلسلات' },
  recordings: {
    en: 'Back to recordings',
    fr: 'Retour aux enregistrements',
    es: 'Volver a las grabaciones',
    ar: 'العودة إلى التسجيلات',
  },
})
