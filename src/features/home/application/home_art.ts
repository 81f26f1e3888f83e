import { allData, data, mapData, withLast, type Async } from '../../../core/state/async.ts'
import { keyed, provider, type Ref } from '../../../core/state/container.ts'
import type { ListedTitle } from '../../../database/title_dao.ts'
import { fromDatabase } from '../../../platform/services.ts'
import type { ChannelLogo } from '../../../ui/home_art/logo_places.ts'
import { unsuitableCategoryIds } from '../../library/application/category_exclusion.ts'
import { playlistChannelCount } from '../../library/application/playlist_counts.ts'
import { effectivePlaylistId } from '../../library/application/playlist_state.ts'
import type { BrowseSection, Shelf } from '../../vod/application/browse_section.ts'
import { mixedList } from '../../vod/application/title_lists.ts'

// Pictures of the selected playlist, for the hub's tiles and backdrop. Hidden and adult categories give none, even
// while the adult lock is open.

const titlesToLookAt = 32

/** Titles that have a picture, in the provider's order. */
const titlesWithArt = keyed(
  'titlesWithArt',
  (ref, shelf: Shelf) =>
    mixedList<ListedTitle, [number]>(ref, shelf, (db) => db[shelf.section].listTitlesWithArt, titlesToLookAt),
  { keepMs: Infinity },
)
const newestTitles = keyed(
  'newestTitlesWithArt',
  (ref, shelf: Shelf) =>
    mixedList<ListedTitle, [number]>(ref, shelf, (db) => db[shelf.section].listNewestTitles, titlesToLookAt),
  { keepMs: Infinity },
)
const bestTitles = keyed(
  'bestTitlesWithArt',
  (ref, shelf: Shelf) =>
    mixedList<ListedTitle, [number]>(ref, shelf, (db) => db[shelf.section].listTopRatedTitles, titlesToLookAt),
  { keepMs: Infinity },
)

export interface HomeArt {
  readonly channels: readonly ChannelLogo[]
  readonly movies: readonly string[]
  /** The pictures on the tile of series: `lead` are the large ones, `row` the small ones below them. */
  readonly series: { readonly lead: readonly string[]; readonly row: readonly string[] }
  /** Posters for the tile of series on an upright phone. */
  readonly seriesPosters: readonly string[]
  /** The picture that fills the page behind the tiles while the tile of films or series has the focus. */
  readonly backdrops: { readonly movies: string | null; readonly series: string | null }
}

export const noArt: HomeArt = {
  channels: [],
  movies: [],
  series: { lead: [], row: [] },
  seriesPosters: [],
  backdrops: { movies: null, series: null },
}

const homeChannelLogos = provider('homeChannelLogos', (ref: Ref<Async<ChannelLogo[]>>): Async<ChannelLogo[]> => {
  const playlist = ref.watch(effectivePlaylistId)
  if (playlist.status !== 'data') return withLast(playlist, ref.current())
  if (playlist.value === null) return data([])
  const unsuitable = ref.watch(unsuitableCategoryIds({ kind: 'live', playlistId: playlist.value }))
  if (unsuitable.status !== 'data') return withLast(unsuitable, ref.current())
  return fromDatabase(
    ref,
    (db) => db.channels.listTopChannels,
    [playlist.value],
    (channels) => {
      const logos = new Map<string, ChannelLogo>()
      for (const { categoryId, customName, name: given, logoUrl } of channels) {
        const name = customName || given
        if (name === '' || (categoryId !== null && unsuitable.value.has(categoryId))) continue
        const key = logoUrl || `name:${name}`
        if (!logos.has(key)) logos.set(key, { logo: logoUrl || null, name })
      }
      return [...logos.values()]
    },
  )
})

export const homeArt = provider('homeArt', (ref: Ref<Async<HomeArt>>): Async<HomeArt> => {
  const channels = ref.watch(homeChannelLogos)
  const playlist = ref.watch(effectivePlaylistId)
  if (playlist.status !== 'data') return withLast(playlist, ref.current())
  if (playlist.value === null) return data(noArt)
  const movies = { section: 'movies', playlistId: playlist.value } as const
  const series = { section: 'series', playlistId: playlist.value } as const
  const titles = allData([
    ref.watch(newestTitles(movies)),
    ref.watch(bestTitles(movies)),
    ref.watch(titlesWithArt(movies)),
    ref.watch(newestTitles(series)),
    ref.watch(titlesWithArt(series)),
  ])
  if (titles.status !== 'data') return withLast(titles, ref.current())
  return mapData(titles, ([newMovies, bestMovies, otherMovies, newSeries, otherSeries]) => {
    const recentSeries = [...dated(newSeries), ...otherSeries]
    const seriesArt = pictures(recentSeries, 16, coverFirst)
    const { lead, row } = splitPosterFan(seriesArt)
    return {
      channels: channels.status === 'data' ? channels.value : (channels.last?.value ?? []),
      // Gives each tile more pictures than it shows, since some fail to load.
      movies: pictures([...dated(newMovies), ...bestMovies, ...otherMovies], 16, posterFirst),
      series: { lead, row: [...row, ...seriesArt.slice(lead.length + row.length)] },
      seriesPosters: pictures(recentSeries, 10, posterFirst),
      backdrops: {
        movies: pictures(bestMovies.length > 0 ? bestMovies : otherMovies, 1, coverFirst)[0] ?? null,
        series: otherSeries.find(({ posterUrl }) => posterUrl)?.posterUrl ?? null,
      },
    }
  })
})

const dated = (titles: readonly ListedTitle[]) => titles.filter(({ addedAt }) => addedAt !== null)

type Choice = (title: Pick<ListedTitle, 'posterUrl' | 'coverBigUrl'>) => string | null
const posterFirst: Choice = ({ posterUrl, coverBigUrl }) => posterUrl || coverBigUrl
const coverFirst: Choice = ({ posterUrl, coverBigUrl }) => coverBigUrl || posterUrl

/** The addresses of up to `most` different pictures of the titles. */
function pictures(titles: readonly ListedTitle[], most: number, choose: Choice): string[] {
  const found = new Set<string>()
  for (const title of titles) {
    const address = choose(title)
    if (address) found.add(address)
    if (found.size === most) break
  }
  return [...found]
}

/** Splits pictures into up to four large and six small ones. With few pictures, all but one are small. */
export function splitPosterFan(pictures: readonly string[]): HomeArt['series'] {
  const large = pictures.length === 0 ? 0 : Math.min(Math.max(pictures.length - 6, 1), 4)
  return { lead: pictures.slice(0, large), row: pictures.slice(large, large + 6) }
}

const movieCount = keyed('movieCount', (ref, playlistId: number) =>
  fromDatabase(ref, (db) => db.movies.countMovies, [playlistId]),
)
const seriesCount = keyed('seriesCount', (ref, playlistId: number) =>
  fromDatabase(ref, (db) => db.series.countSeries, [playlistId]),
)

/** How many channels, films and series the selected playlist has, each once it is known. Hidden ones count too. */
export const homeCounts = provider('homeCounts', (ref): Readonly<Record<'channels' | BrowseSection, Async<number>>> => {
  const playlist = ref.watch(effectivePlaylistId)
  if (playlist.status !== 'data') {
    const unknown = withLast<number>(playlist)
    return { channels: unknown, movies: unknown, series: unknown }
  }
  const none = data(0)
  if (playlist.value === null) return { channels: none, movies: none, series: none }
  return {
    channels: ref.watch(playlistChannelCount(playlist.value)),
    movies: ref.watch(movieCount(playlist.value)),
    series: ref.watch(seriesCount(playlist.value)),
  }
})
