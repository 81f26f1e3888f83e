import { useCallback, useEffect, useMemo, useState, type CSSProperties } from 'react'
import { useContainer } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { mostFound, type FoundMovie, type FoundSeries } from '../../../database/search_dao.ts'
import { PosterPlaceholder } from '../../../ui/controls/poster_tile.tsx'
import { PressableSurface } from '../../../ui/controls/pressable_surface.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import type { FocusZone } from '../../../ui/focus/focus_zone.ts'
import { FocusZoneRegion } from '../../../ui/focus/react.tsx'
import { NetworkImage } from '../../../ui/images/network_image.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useRowWindow, WindowedRows } from '../../../ui/lists/windowed_items.tsx'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { useLayout } from '../../../ui/theme/screen.ts'
import { openChannelPlayer } from '../../playback/application/live_preview.ts'
import {
  channelRowDensity,
  LiveChannelRow,
  useChannelRowHeight,
  useChannelRowLabel,
} from '../../live/shared/live_channel_row.tsx'
import { movieDetailLocation, seriesDetailLocation, type SearchScope } from '../../locations.ts'
import type { FoundKind, SearchResults } from '../application/search.ts'
import { resultsZone } from './results_zone.ts'
import { scopeTexts } from './scope_texts.ts'
import styles from './search_screen.module.css'

type Row =
  | { kind: 'header'; key: string; scope: FoundKind; count: number }
  | { kind: 'note'; key: string }
  | { kind: 'channel'; key: string; channel: ListedChannel }
  | { kind: 'movie'; key: string; movie: FoundMovie }
  | { kind: 'series'; key: string; series: FoundSeries }

/** The results in the chosen scope. In the scope of all kinds, each kind has a header. */
export function FoundList({ found, scope }: { found: SearchResults; scope: SearchScope }) {
  const rows = useMemo(() => rowsOf(found, scope), [found, scope])
  const rowKeys = useMemo(() => rows.map(({ key }) => key), [rows])
  const itemKeys = useMemo(
    () => rows.filter(({ kind }) => kind !== 'header' && kind !== 'note').map(({ key }) => key),
    [rows],
  )
  const window = useRowWindow()
  return (
    <FocusZoneRegion
      {...resultsZone}
      itemKeys={itemKeys}
      reveal={(index) => window.reveal(rowKeys.indexOf(itemKeys[index]!))}
      className={styles.list}
    >
      {(zone) => <FoundRows window={window} rows={rows} rowKeys={rowKeys} zone={zone} />}
    </FocusZoneRegion>
  )
}

function FoundRows({
  window,
  rows,
  rowKeys,
  zone,
}: {
  window: ReturnType<typeof useRowWindow>
  rows: readonly Row[]
  rowKeys: readonly string[]
  zone: FocusZone
}) {
  const drawRow = useCallback(
    (row: Row, index: number) => (
      <div className={styles.row} style={{ '--index': index } as CSSProperties}>
        {row.kind === 'header' || row.kind === 'note' ? (
          <Header row={row} />
        ) : (
          <Found row={row} node={zone.nodeFor(row.key)} />
        )}
      </div>
    ),
    [zone],
  )
  return (
    <div className={useIsNew(rows) ? styles.entering : undefined}>
      <WindowedRows window={window} items={rows} itemKeys={rowKeys} gap={8}>
        {drawRow}
      </WindowedRows>
    </div>
  )
}

const enteringMs = 600

/**
 * Whether the rows are new, so that they appear one after the other. Rows that come back by scrolling are simply there.
 */
function useIsNew(rows: readonly Row[]): boolean {
  const [seen, setSeen] = useState<readonly Row[] | null>(null)
  useEffect(() => {
    const timer = setTimeout(() => setSeen(rows), enteringMs)
    return () => clearTimeout(timer)
  }, [rows])
  return seen !== rows
}

function rowsOf(found: SearchResults, scope: SearchScope): Row[] {
  const items = {
    channels: found.channels.map((channel): Row => ({ kind: 'channel', key: `channel.${channel.id}`, channel })),
    movies: found.movies.map((movie): Row => ({ kind: 'movie', key: `movie.${movie.id}`, movie })),
    series: found.series.map((series): Row => ({ kind: 'series', key: `series.${series.id}`, series })),
  }
  if (scope !== 'all') {
    const ofScope = items[scope]
    return ofScope.length < mostFound ? ofScope : [{ kind: 'note', key: 'note' }, ...ofScope]
  }
  return (['channels', 'movies', 'series'] as const).flatMap((kind): Row[] =>
    items[kind].length === 0
      ? []
      : [{ kind: 'header', key: kind, scope: kind, count: items[kind].length }, ...items[kind]],
  )
}

function Header({ row }: { row: Extract<Row, { kind: 'header' | 'note' }> }) {
  const language = useLanguage()
  const note = texts(language).onlyFirst
  if (row.kind === 'note') return <p className={styles.note}>{note}</p>
  return (
    <div className={styles.header}>
      <h2 className={styles.kind}>
        {scopeTexts(language)[row.scope]} ({row.count})
      </h2>
      {row.count >= mostFound && <p className={styles.note}>{note}</p>}
    </div>
  )
}

function Found({ row, node }: { row: Exclude<Row, { kind: 'header' | 'note' }>; node: FocusNode }) {
  const navigator = useNavigator()
  if (row.kind === 'channel') return <FoundChannel channel={row.channel} node={node} />
  if (row.kind === 'movie') {
    const { id: movieId, playlistId, providerStreamId } = row.movie
    const open = () => navigator.open(movieDetailLocation({ movieId, playlistId, providerStreamId }))
    return <FoundTitle {...row.movie} node={node} onSelect={open} />
  }
  const { id: seriesId, playlistId, providerSeriesId, name } = row.series
  const open = () => navigator.open(seriesDetailLocation({ seriesId, playlistId, providerSeriesId }))
  return <FoundTitle {...row.series} title={name} node={node} onSelect={open} />
}

function FoundChannel({ channel, node }: { channel: ListedChannel; node: FocusNode }) {
  const c = useContainer()
  const navigator = useNavigator()
  const density = useLayout(channelRowDensity)
  const height = useChannelRowHeight(density)
  const labelOf = useChannelRowLabel()
  return (
    <PressableSurface
      highlight="own"
      label={labelOf(channel, false)}
      node={node}
      onSelect={() => openChannelPlayer(c, navigator, channel)}
      style={{ blockSize: height }}
    >
      <LiveChannelRow channel={channel} density={density} />
    </PressableSurface>
  )
}

function FoundTitle({
  title,
  posterUrl,
  year,
  genre,
  ...press
}: Pick<FoundMovie, 'title' | 'posterUrl' | 'year' | 'genre'> & { node: FocusNode; onSelect: () => void }) {
  const about = [year && year > 0 ? String(year) : '', genre].filter(Boolean).join(' · ')
  return (
    <PressableSurface {...press} label={title} radius="var(--card-radius)" className={styles.card}>
      <div className={styles.poster}>
        <NetworkImage address={posterUrl} kind="art" placeholder={<PosterPlaceholder title={title} />} />
      </div>
      <div className={styles.texts} dir="auto">
        <div className={styles.name}>{title}</div>
        {about && <div className={styles.about}>{about}</div>}
      </div>
    </PressableSurface>
  )
}

const texts = defineTexts({
  onlyFirst: {
    en: 'Showing the first 200 results — type more to narrow it down.',
    fr: 'Les 200 premiers résultats sont affichés : précise ta recherche pour affiner.',
    es: 'Se muestran los primeros 200 resultados: escribe más para acotar.',
    ar: 'تُعرض أول 200 نتيجة — اكتب المزيد لتضييق البحث.',
  },
})
