/*
 * Builds a series' page from two sources: the stored episodes, and the enrichment whose status
 * tells how loading them is going. As soon as there is a next episode, the page offers to play it
 * and lists the episodes, whatever the status says. Before that, the same button waits or tries
 * again, and the area below stays empty or tells why nothing is there. `TitleFrame` draws
 * everything that films have, too.
 */
import { useCallback } from 'react'
import { latestOf, valueOr } from '../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { formatClockDuration } from '../../../core/text/clock.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { ListedEpisode } from '../../../database/series_dao.ts'
import type { TitleDetails } from '../../../database/title_dao.ts'
import { useLanguage } from '../../../ui/language.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { episodePlayerLocation } from '../../locations.ts'
import { isInProgress, pickNextEpisode, seriesEpisodes } from '../application/series_episodes.ts'
import { titleEnrichment } from '../application/title_details.ts'
import { EpisodeList } from './episode_list.tsx'
import styles from './episode_list.module.css'
import { TitleFrame } from './title_frame.tsx'

export function SeriesPage({ series }: { series: TitleDetails }) {
  const c = useContainer()
  const navigator = useNavigator()
  const text = texts(useLanguage())
  const { id } = series
  // The button for trying again invalidates this same object, so what is watched here is what gets
  // loaded anew.
  const enrichment = titleEnrichment({ section: 'series', id, isKnown: series.enrichedAt !== null })
  const told = useWatch(enrichment)
  const { status } = told
  // Read through `latestOf`, unlike `told`, whose own status must stay visible to tell loading
  // from failure.
  const stored = useWatch(seriesEpisodes(id), latestOf)
  const episodes = valueOr(stored, noEpisodes)
  // Also the sign that something can be played: the label, the list and `hasBelow` all depend on
  // it.
  const next = pickNextEpisode(episodes)
  // True once the database has the provider's episodes. `episodes` may still be empty then, until the watched list
  // brings them.
  const isAwaited = valueOr(told, null)?.hasEpisodes === true
  // Covers three waits in a row: for the provider, for the database, and for the moment between
  // the two when the episodes are stored but not yet in the watched list. Without the last one,
  // the page would briefly claim that there are none.
  const isLoading = !next && (status === 'loading' || stored.status === 'loading' || isAwaited)
  const play = useCallback(
    (episode: ListedEpisode) => {
      // Only an episode in progress passes on its position. For any other, the player gets
      // undefined, even if a position is stored.
      const { playlistId, id: episodeId, positionMs } = episode
      navigator.open(episodePlayerLocation(playlistId, episodeId, isInProgress(episode) ? positionMs : undefined))
    },
    [navigator],
  )
  // One button serves to play, to wait and to try again, so that it still has the focus once an episode can be played.
  const main = next
    ? { icon: 'play' as const, label: playLabel(text, next), onSelect: () => play(next) }
    : isLoading
      ? { icon: 'waiting' as const, label: text.loadingEpisodes, onSelect: () => {} }
      : { icon: 'refresh' as const, label: text.tryAgain, onSelect: () => c.invalidate(enrichment) }
  // False only when loading has ended without an error and without an episode to play. The frame
  // then has no main button, and the refresh entry chosen above isn't used.
  const hasMain = next !== undefined || isLoading || status === 'error'
  return (
    <TitleFrame
      section="series"
      title={series}
      play={hasMain ? { id: 'play', ...main } : undefined}
      hasBelow={next !== undefined}
    >
      {(above) => {
        // The order matters: episodes win over a failed or running load, and while waiting the
        // button alone tells what is going on, so no text is shown.
        if (next) return <EpisodeList series={series} episodes={episodes} above={above} onPlay={play} />
        if (isLoading) return null
        return (
          <p className={styles.none} role="status">
            {status === 'error' ? text.failed : text.none}
          </p>
        )
      }}
    </TitleFrame>
  )
}

/**
 * One shared list, so that the fallback is the same object in each render.
 */
const noEpisodes: readonly ListedEpisode[] = []

/**
 * Uses the same `isInProgress` test as `play`, so the button says resume exactly when a position
 * is handed to the player.
 */
function playLabel(text: ReturnType<typeof texts>, episode: ListedEpisode) {
  const { seasonNumber, episodeNumber, positionMs } = episode
  return isInProgress(episode)
    ? text.resume(seasonNumber, episodeNumber, formatClockDuration(positionMs))
    : text.playEpisode(seasonNumber, episodeNumber)
}

const texts = defineTexts({
  playEpisode: {
    // The numbers aren't padded: season 2, episode 5 reads "Play S2 E5".
    en: (season: number, episode: number) => `Play S${season} E${episode}`,
    fr: (season, episode) => `Lecture S${season} E${episode}`,
    es: (season, episode) => `Reproducir T${season} E${episode}`,
    ar: (season, episode) => `تشغيل م${season} ح${episode}`,
  },
  resume: {
    // The time is the position where playing goes on, not what is left.
    en: (season: number, episode: number, time: string) => `Resume S${season} E${episode} · ${time}`,
    fr: (season, episode, time) => `Reprendre S${season} E${episode} · ${time}`,
    es: (season, episode, time) => `Reanudar T${season} E${episode} · ${time}`,
    ar: (season, episode, time) => `استئناف م${season} ح${episode} · ${time}`,
  },
  loadingEpisodes: {
    en: 'Loading episodes…',
    fr: 'Chargement des épisodes…',
    es: 'Cargando episodios…',
    ar: 'جاري تحميل الحلقات…',
  },
  failed: {
    en: "Couldn't load the episodes. Your provider didn't answer — your subscription may have ended.",
    fr: "Impossible de charger les épisodes. Ton fournisseur n'a pas répondu — ton abonnement est peut-être terminé.",
    es: 'No se pudieron cargar los episodios. Tu proveedor no respondió; puede que tu suscripción haya terminado.',
    ar: 'تعذّر تحميل الحلقات. لم يستجب مزوّد الخدمة — ربما انتهى اشتراكك.',
  },
  none: {
    en: 'No episodes yet.',
    fr: "Aucun épisode pour l'instant.",
    es: 'Todavía no hay episodios.',
    ar: 'لا توجد حلقات بعد.',
  },
})
