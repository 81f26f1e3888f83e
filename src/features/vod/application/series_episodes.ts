import { keyed } from '../../../core/state/container.ts'
import type { ListedEpisode } from '../../../database/series_dao.ts'
import { fromDatabase } from '../../../platform/services.ts'

/** By season and number. */
export const seriesEpisodes = keyed('seriesEpisodes', (ref, seriesId: number) =>
  fromDatabase<[number], ListedEpisode[]>(ref, (db) => db.episodes.listSeriesEpisodes, [seriesId]),
)

/** Closing credits count as watched. */
export const isInProgress = ({ positionMs, durationMs }: ListedEpisode) =>
  positionMs > 0 && positionMs * 100 < durationMs * 95

/** What the user is likely to want: the furthest episode that was begun, or the one after it once that was watched. */
export function pickNextEpisode(episodes: readonly ListedEpisode[]): ListedEpisode | undefined {
  const furthest = episodes.findLastIndex(({ positionMs }) => positionMs > 0)
  const last = episodes[furthest]
  return last && isInProgress(last) ? last : (episodes[furthest + 1] ?? last)
}
