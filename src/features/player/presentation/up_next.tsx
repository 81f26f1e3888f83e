import { useCallback, useEffect, useState } from 'react'
import { latestOf, valueOr, type Async } from '../../../core/state/async.ts'
import type { Provider } from '../../../core/state/container.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { untilData } from '../../../core/state/until_data.ts'
import { withinSeconds } from '../../../core/translations/app_localizations.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { ListedEpisode } from '../../../database/series_dao.ts'
import { AccentPillButton, FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import type { KeyPress } from '../../../ui/focus/keys.ts'
import { KeyRegion } from '../../../ui/focus/react.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { parseChannelNameTags } from '../../../core/text/channel_name_tags.ts'
import { episodePlayerLocation } from '../../locations.ts'
import { nextEpisode } from '../../vod/application/series_episodes.ts'
import type { EpisodeSource } from '../../playback/application/playback_source.ts'
import type { PlayerState } from '../../playback/application/player_state.ts'
import { paneController, paneState } from '../../playback/application/players.ts'
import styles from './up_next.module.css'

/** Leads from the end of an episode to the next one, unless the user says no. */
export function UpNext({ source: { episode }, playNode }: { source: EpisodeSource; playNode: FocusNode }) {
  const c = useContainer()
  const navigator = useNavigator()
  const [isCancelled, setCancelled] = useState(false)
  const { id, seriesId, seasonNumber, episodeNumber, title } = episode
  const next = nextEpisode({ id, seriesId, seasonNumber, episodeNumber, title })
  const seconds = useWatch(paneState(0), secondsLeft)
  const play = useCallback(
    (following: ListedEpisode) => navigator.replace(episodePlayerLocation(following.playlistId, following.id)),
    [navigator],
  )
  useEffect(() => {
    if (isCancelled) return
    const leaving = new AbortController()
    const stop = c.read(paneController(0)).stateChanges.listen(({ phase }) => {
      if (phase !== 'ended') return
      stop()
      untilData(c, next, leaving.signal)
        .then((following) => following && play(following))
        .catch(reportError)
    })
    return () => {
      stop()
      leaving.abort()
    }
  }, [c, next, play, isCancelled])
  if (seconds === null || isCancelled) return null
  return <UpNextCard {...{ next, seconds, playNode }} onPlay={play} onCancel={() => setCancelled(true)} />
}

const shownForMs = 10_000

/** The seconds until the episode's end, or null before the last ten. Taken from its position, so a pause stops them. */
function secondsLeft(state: PlayerState): number | null {
  if (!('positionMs' in state) || !state.durationMs) return null
  const leftMs = state.durationMs - state.positionMs
  return leftMs > shownForMs ? null : Math.max(Math.ceil(leftMs / 1000), 0)
}

function UpNextCard({
  next,
  seconds,
  playNode,
  onPlay,
  onCancel,
}: {
  next: Provider<Async<ListedEpisode | null>>
  seconds: number
  playNode: FocusNode
  onPlay: (episode: ListedEpisode) => void
  onCancel: () => void
}) {
  const text = texts(useLanguage())
  const episode = valueOr(useWatch(next, latestOf), null)
  if (!episode) return null
  const onKey = ({ key, phase }: KeyPress) => {
    if (key !== 'back' || phase !== 'down') return false
    onCancel()
    return true
  }
  const title = parseChannelNameTags(episode.title).displayName
  return (
    <KeyRegion onKey={onKey}>
      <div className={styles.card}>
        <div className={styles.title} role="status">
          {text.next(episode.seasonNumber, episode.episodeNumber)}
          {title && (
            <>
              {' · '}
              <bdi>{title}</bdi>
            </>
          )}
        </div>
        <div className={styles.countdown}>{text.playingIn(seconds)}</div>
        <div className={styles.buttons}>
          <FocusSurfaceButton label={text.cancel} onSelect={onCancel} />
          <AccentPillButton
            node={playNode}
            autofocus
            icon="play"
            label={text.playNow}
            onSelect={() => onPlay(episode)}
          />
        </div>
      </div>
    </KeyRegion>
  )
}

const texts = defineTexts({
  next: {
    en: (season: number, episode: number) => `Next: S${season}E${episode}`,
    fr: (season, episode) => `Suivant : S${season}E${episode}`,
    es: (season, episode) => `Siguiente: S${season}E${episode}`,
    ar: (season, episode) => `التالي: م${season}ح${episode}`,
  },
  playingIn: {
    en: (seconds: number) => `Playing in ${withinSeconds.en(seconds)}`,
    fr: (seconds) => `Lecture dans ${withinSeconds.fr(seconds)}`,
    es: (seconds) => `Reproduciendo en ${withinSeconds.es(seconds)}`,
    ar: (seconds) => `التشغيل خلال ${withinSeconds.ar(seconds)}`,
  },
  playNow: { en: 'Play now', fr: 'Lire maintenant', es: 'Reproducir ahora', ar: 'تشغيل الآن' },
})
