import { data, allData, loading, withLast, type Async } from '../../../core/state/async.ts'
import { provider, state, type Ref } from '../../../core/state/container.ts'
import { fromPromise, rested } from '../../../core/state/sources.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import type { FoundMovie, FoundSeries } from '../../../database/search_dao.ts'
import { appDatabase } from '../../../platform/services.ts'
import {
  lockedCategoryIds,
  unsuitableCategoryIds,
  withoutCategories,
} from '../../library/application/category_exclusion.ts'
import { effectivePlaylistId } from '../../library/application/playlist_state.ts'

export interface SearchResults {
  /** The text that was searched for. The field may already have a newer one. */
  readonly query: string
  readonly channels: readonly ListedChannel[]
  readonly movies: readonly FoundMovie[]
  readonly series: readonly FoundSeries[]
}

export type FoundKind = Exclude<keyof SearchResults, 'query'>

const nothing = { query: '', channels: [], movies: [], series: [] } satisfies SearchResults

export const searchQuery = state('searchQuery', '')

/** Counts how often all searches were cleared. Each search page, covered ones too, then drops what was typed before. */
export const searchesForgotten = state('searchesForgotten', 0)

const isFieldEmpty = provider('isFieldEmpty', (ref) => ref.watch(searchQuery).trim() === '')

const restMs = 300

/** The text in the field when the user last paused typing. An empty field counts at once. */
const settledQuery = provider('settledQuery', (ref: Ref<string>): string => {
  const query = ref.watch(searchQuery).trim()
  return query === '' ? query : rested(ref, query, restMs)
})

/**
 * The channels, films and series found. One search finds all three, so that another scope needs no new search. If
 * another playlist is selected, it is searched at once.
 */
export const searchResults = provider('searchResults', (ref: Ref<Async<SearchResults>>): Async<SearchResults> => {
  const query = ref.watch(settledQuery)
  const playlist = ref.watch(effectivePlaylistId)
  // The first letters aren't searched for until the user pauses typing.
  if (query === '') return ref.watch(isFieldEmpty) ? data(nothing) : loading
  if (playlist.status !== 'data') return withLast(playlist, ref.current())
  const { value: playlistId } = playlist
  if (playlistId === null) return data({ ...nothing, query })
  const excluded = allData([
    ref.watch(lockedCategoryIds({ kind: 'live', playlistId })),
    ref.watch(unsuitableCategoryIds({ kind: 'vod', playlistId })),
    ref.watch(unsuitableCategoryIds({ kind: 'series', playlistId })),
  ])
  if (excluded.status !== 'data') return withLast(excluded, ref.current())
  const [ofChannels, ofMovies, ofSeries] = excluded.value
  const { search } = ref.watch(appDatabase)
  return fromPromise(ref, async () => {
    const [channels, movies, series] = await Promise.all([
      search.searchChannels(playlistId, query, [...ofChannels]),
      search.searchMovies(playlistId, query, [...ofMovies]),
      search.searchSeries(playlistId, query, [...ofSeries]),
    ])
    return {
      query,
      channels: withoutCategories(channels, ofChannels),
      movies: withoutCategories(movies, ofMovies),
      series: withoutCategories(series, ofSeries),
    }
  })
})
