/*
 * Builds a film's page by filling `TitleFrame` with what only films have: the length, the time it
 * would end, resuming, a trailer and a rail of similar titles. The stored position decides most of
 * it: it sets the main button's label and start, adds the button for starting over, and shortens
 * the time to the end. The similar titles are drawn below the frame, in a focus zone that links up
 * to the zone the frame names.
 */
import { useCallback, useRef } from 'react'
import { latestOf, valueOr } from '../../../core/state/async.ts'
import { minuteClock } from '../../../core/state/minute_clock.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { formatClockDuration } from '../../../core/text/clock.ts'
import { localizations } from '../../../core/translations/app_localizations.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { ListedTitle, TitleDetails } from '../../../database/title_dao.ts'
import { useClockTime } from '../../../ui/clock_time.ts'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { useLanguage } from '../../../ui/language.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { moviePlayerLocation } from '../../locations.ts'
import { openInBrowser } from '../../open_in_browser.ts'
import { moreLikeThis, moviePosition } from '../application/title_details.ts'
import { trailerAddress } from '../application/trailer_address.ts'
import { PosterRail } from '../shared/poster_rail.tsx'
import { posterTileWidth, useTileWidth } from '../shared/rail_sizes.ts'
import { titleKey } from '../shared/title_rail.tsx'
import { TitleTile } from '../shared/title_tile.tsx'
import { TitleFrame, titleZones } from './title_frame.tsx'

export function MoviePage({ movie }: { movie: TitleDetails }) {
  const c = useContainer()
  const navigator = useNavigator()
  const language = useLanguage()
  const text = texts(language)
  const clockTime = useClockTime()
  // Watching the minute clock renders the page again as time passes, so the end time stays right
  // while the page is open.
  const now = useWatch(minuteClock)
  const { id, playlistId, categoryId, providerId, runtimeMin } = movie
  // Null stands for a position that hasn't been read yet, too. Until one arrives, the page offers
  // to play from the beginning and has no button for starting over.
  const position = valueOr(useWatch(moviePosition({ playlistId, id }), latestOf), null)
  // The list is empty until it has loaded. `hasBelow` and the rail test the same length, so the
  // frame doesn't send the focus down to a zone that isn't drawn.
  const alike = valueOr(useWatch(moreLikeThis({ playlistId, categoryId, providerId }), latestOf), [])
  // Returns a handler instead of opening the player itself. Starting over passes an explicit 0,
  // while playing without a stored position passes undefined.
  const play = (fromMs?: number) => () => navigator.open(moviePlayerLocation(playlistId, id, fromMs))
  const trailer = trailerAddress(movie.youtubeTrailer)
  // Now plus what is left to watch. At 20:00, a film of 120 minutes stopped at 30 minutes has
  // 7,200,000 - 1,800,000 ms left and ends at 21:30. The lower bound of 0 keeps the end from lying
  // in the past if the position is beyond the stated length.
  const endsAt = (minutes: number) =>
    clockTime(new Date(now.getTime() + Math.max(minutes * 60_000 - (position ?? 0), 0)))
  // An unknown length, or one of 0, leaves out both the length and the end time. A length of 135
  // minutes is given as 2 hours and 15 minutes.
  return (
    <TitleFrame
      section="movies"
      title={movie}
      facts={
        runtimeMin
          ? [
              localizations(language).runtime(Math.floor(runtimeMin / 60), runtimeMin % 60),
              text.ends(endsAt(runtimeMin)),
            ]
          : []
      }
      play={{
        id: 'play',
        icon: 'play',
        label: position === null ? text.playMovie : text.resume(formatClockDuration(position)),
        onSelect: play(position ?? undefined),
      }}
      actions={[
        ...(trailer === null
          ? []
          : [
              {
                id: 'trailer',
                icon: 'movies' as const,
                label: text.trailer,
                onSelect: () => openInBrowser(c, trailer),
              },
            ]),
        ...(position === null
          ? []
          : [{ id: 'startOver', icon: 'reset' as const, label: text.startOver, onSelect: play(0) }]),
      ]}
      hasBelow={alike.length > 0}
    >
      {(above) => alike.length > 0 && <MoreLikeThis movieId={id} titles={alike} above={above} />}
    </TitleFrame>
  )
}

function MoreLikeThis({ movieId, titles, above }: { movieId: number; titles: readonly ListedTitle[]; above: string }) {
  // Wraps the heading as well as the tiles, so that `reveal` brings both into view. With `nearest`
  // the page scrolls no further than it must, and not at all if the rail is already visible.
  const rail = useRef<HTMLDivElement>(null)
  const text = texts(useLanguage())
  // The number of titles goes into the width along with the screen and the room, so it is worked
  // out again when the list changes.
  const tileWidth = useTileWidth((screen, room) => posterTileWidth(screen, titles.length, room))
  // Needs nothing but its arguments, so the empty dependency list is right, and the rail gets the
  // same function in each render.
  const drawTitle = useCallback(
    (title: ListedTitle, node: FocusNode) => <TitleTile section="movies" title={title} node={node} replacesPage />,
    [],
  )
  return (
    <div ref={rail}>
      <PosterRail
        title={text.moreLikeThis}
        subtitle={text.moreLikeThisHint}
        zoneId={titleZones.below}
        memoryKey={{ scope: 'title', section: 'more', ownerId: movieId }}
        neighbours={{ above }}
        reveal={() => rail.current?.scrollIntoView({ block: 'nearest', behavior: 'instant' })}
        items={titles}
        itemKey={titleKey}
        tileWidth={tileWidth}
      >
        {drawTitle}
      </PosterRail>
    </div>
  )
}

const texts = defineTexts({
  playMovie: { en: 'Play', fr: 'Lecture', es: 'Reproducir', ar: 'تشغيل' },
  resume: {
    // The time comes already formatted. Only the English entry states the parameter's type; the
    // other languages take it over.
    en: (time: string) => `Resume · ${time}`,
    fr: (time) => `Reprendre · ${time}`,
    es: (time) => `Reanudar · ${time}`,
    ar: (time) => `استئناف · ${time}`,
  },
  trailer: { en: 'Trailer', fr: 'Bande-annonce', es: 'Tráiler', ar: 'الإعلان' },
  startOver: { en: 'Start over', fr: 'Recommencer', es: 'Empezar de nuevo', ar: 'البدء من جديد' },
  ends: {
    // Gets a time of day, not a duration.
    en: (time: string) => `Ends ${time}`,
    fr: (time) => `Fin à ${time}`,
    es: (time) => `Termina a las ${time}`,
    ar: (time) => `ينتهي ${time}`,
  },
  moreLikeThis: { en: 'More like this', fr: 'Plus dans ce genre', es: 'Más como esto', ar: 'أفلام مشابهة' },
  moreLikeThisHint: {
    en: 'Same genre, sorted by rating',
    fr: 'Même genre, triés par note',
    es: 'Mismo género, ordenados por valoración',
    ar: 'نفس النوع، مرتبة حسب التقييم',
  },
})
