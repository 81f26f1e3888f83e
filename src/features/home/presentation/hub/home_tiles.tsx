import type { ReactNode } from 'react'
import { latestOf, valueOr, type Async } from '../../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../../core/state/react.tsx'
import { normalisedTitle } from '../../../../core/text/title.ts'
import { localizations } from '../../../../core/translations/app_localizations.ts'
import { formatCompactCount } from '../../../../core/translations/languages.ts'
import { FocusZoneRegion } from '../../../../ui/focus/react.tsx'
import { LogoPlateStage } from '../../../../ui/home_art/logo_plate_stage.tsx'
import { PosterFan } from '../../../../ui/home_art/poster_fan.tsx'
import { SectionContentTile, uprightTileLayout, type TileTexts } from '../../../../ui/home_art/section_content_tile.tsx'
import { LiveTileArt, MoviesTileArt, SeriesTileArt } from '../../../../ui/home_art/tile_art.tsx'
import { useLanguage } from '../../../../ui/language.ts'
import { isUpright, useLayoutMetrics } from '../../../../ui/layout/layout_metrics.tsx'
import { useNavigator } from '../../../../ui/navigation/page.ts'
import { useLayout } from '../../../../ui/theme/screen.ts'
import { recentChannels } from '../../../library/application/own_lists.ts'
import { channelPlayerLocation } from '../../../locations.ts'
import { playlistList } from '../../../library/application/playlist_state.ts'
import { homeArt, homeCounts, noArt, type HomeArt } from '../../application/home_art.ts'
import { focusedHomeItem, homeLabels, homeTiles, type HomeItem, type HomeTile } from './home_items.ts'
import { hasHomeRail } from './home_metrics.ts'
import { overNotice } from './home_notice.tsx'
import styles from './home_screen.module.css'
import { homeTexts } from './home_texts.ts'

/** The tiles of live TV, films and series, with pictures from the selected playlist. */
export function HomeTiles({ first, onSelect }: { first: HomeItem; onSelect: (item: HomeItem) => void }) {
  const c = useContainer()
  const navigator = useNavigator()
  const language = useLanguage()
  const upright = useLayout(isUpright)
  const hasRail = useLayout(hasHomeRail)
  const { tileGap, tileBandHeight } = useLayoutMetrics()
  const last = valueOr(useWatch(recentChannels, latestOf), [])[0]
  const lastName = last && normalisedTitle(last).title
  const tiles = useTileTexts(lastName)
  const art = valueOr(useWatch(homeArt, latestOf), noArt)
  const text = homeTexts(language)
  const labels = homeLabels(language)
  const isFirst = homeTiles.some((tile) => tile === first)
  return (
    <FocusZoneRegion
      zoneId="home.tiles"
      memoryKey={{ scope: 'home', section: 'tiles' }}
      itemKeys={homeTiles}
      preferredKey={isFirst ? first : 'movies'}
      autofocus={isFirst}
      axis={upright ? 'vertical' : 'horizontal'}
      neighbours={{
        above: 'home.topbar',
        resolve: overNotice('above'),
        ...(hasRail ? { end: 'home.rail' } : { below: 'home.shortcuts' }),
      }}
      onFocus={(key) => c.set(focusedHomeItem, key as HomeTile)}
      className={styles.tiles}
      style={{ gap: tileGap, ...(hasRail && { maxBlockSize: tileBandHeight }) }}
    >
      {(zone) =>
        homeTiles.map((tile, index) => {
          const resumes = tile === 'live' && last !== undefined
          return (
            <SectionContentTile
              key={tile}
              section={tile}
              texts={tiles[index]!}
              peers={tiles}
              art={(words) => tileArt(tile, art, words)}
              entranceDelayMs={150 + 70 * index}
              label={resumes ? `${labels[tile]}. ${text.holdToResume(lastName!)}` : labels[tile]}
              node={zone.nodeFor(tile)}
              onSelect={() => onSelect(tile)}
              onLongPress={resumes ? () => navigator.go(channelPlayerLocation(last.playlistId, last.id)) : undefined}
            />
          )
        })
      }
    </FocusZoneRegion>
  )
}

function useTileTexts(lastName: string | undefined): TileTexts[] {
  const language = useLanguage()
  const text = homeTexts(language)
  const shared = localizations(language)
  const counts = useWatch(homeCounts)
  const playlists = useWatch(playlistList, latestOf)
  const hasNone = playlists.status === 'data' && playlists.value.length === 0
  const told: Record<
    HomeTile,
    { count: Async<number>; empty: string; some: (count: number, shown: string) => string }
  > = {
    live: { count: counts.channels, empty: text.noChannels, some: shared.channelCount },
    movies: { count: counts.movies, empty: text.noMovies, some: shared.movieCount },
    series: { count: counts.series, empty: text.noSeries, some: shared.seriesCount },
  }
  return homeTiles.map((tile) => {
    const title = homeLabels(language)[tile].toLocaleUpperCase(language)
    if (hasNone) return { title, meta: text.noPlaylistYet, moreMeta: text.addOne }
    const moreMeta = tile === 'live' && lastName !== undefined ? text.resume(lastName) : undefined
    const { empty, some } = told[tile]
    const count = valueOr(latestOf(told[tile].count), null)
    if (count === null) return { title, meta: '—', moreMeta }
    return { title, meta: count === 0 ? empty : some(count, formatCompactCount(language, count)), moreMeta }
  })
}

function tileArt(tile: HomeTile, { channels, movies, series, seriesPosters }: HomeArt, words: ReactNode) {
  if (words !== null) {
    const stage = { text: words, layout: uprightTileLayout }
    if (tile === 'live') return <LogoPlateStage {...stage} channels={channels} />
    return (
      <PosterFan
        {...stage}
        section={tile}
        {...(tile === 'movies' ? { posters: movies, most: 4 } : { posters: seriesPosters })}
      />
    )
  }
  if (tile === 'live') return <LiveTileArt channels={channels} />
  return tile === 'movies' ? <MoviesTileArt posters={movies} /> : <SeriesTileArt {...series} />
}
