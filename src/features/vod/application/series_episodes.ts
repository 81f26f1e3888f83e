import { mapData, type Async } from '../../../core/state/async.ts'
import { keyed, state, type Ref } from '../../../core/state/container.ts'
import type { ListedEpisode } from '../../../database/series_dao.ts'
import { fromDatabase } from '../../../platform/services.ts'

/** By season and number. */
export const seriesEpisodes = keyed('seriesEpisodes', (ref, seriesId: number) =>
  fromDatabase<[number], ListedEpisode[]>(ref, (db) => db.episodes.listSeriesEpisodes, [seriesId]),
)

/** The episode whose picture was seen last. */
export const lastSeenEpisode = state<number | null>('lastSeenEpisode', null)

/** What follows the given episode, if need be in a later season; none after the very last. */
export const nextEpisode = keyed(
  'nextEpisode',
  (
    ref: Ref<Async<ListedEpisode | null>>,
    { seriesId, ...current }: { seriesId: number; seasonNumber: number; episodeNumber: number },
  ) => mapData(ref.watch(seriesEpisodes(seriesId)), (episodes) => episodeAfter(episodes, current)),
)

export const episodeAfter = (
  episodes: readonly ListedEpisode[],
  { seasonNumber, episodeNumber }: Pick<ListedEpisode, 'seasonNumber' | 'episodeNumber'>,
) =>
  episodes.find(
    (one) =>
      one.seasonNumber > seasonNumber || (one.seasonNumber === seasonNumber && one.episodeNumber > episodeNumber),
  ) ?? null

/** Closing credits count as watched. */
export const isInProgress = ({ positionMs, durationMs }: ListedEpisode) =>
  positionMs > 0 && positionMs * 100 < durationMs * 95

/** What the user is likely to want: the furthest episode that was begun, or the one after it once that was watched. */
export function pickNextEpisode(episodes: readonly ListedEpisode[]): ListedEpisode | undefined {
  const furthest = episodes.findLastIndex(({ positionMs }) => positionMs > 0)
  const last = episodes[furthest]
  return last && isInProgress(last) ? last : (episodes[furthest + 1] ?? last)
}
