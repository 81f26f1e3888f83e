import { mapData, type Async } from '../../../core/state/async.ts'
import { keyed, state, type Ref } from '../../../core/state/container.ts'
import { foldForSearch } from '../../../core/text/fold.ts'
import type { ListedEpisode } from '../../../database/series_dao.ts'
import { fromDatabase } from '../../../platform/services.ts'

/** All episodes of a series, by season and number. */
export const seriesEpisodes = keyed('seriesEpisodes', (ref, seriesId: number) =>
  fromDatabase<[number], ListedEpisode[]>(ref, (db) => db.episodes.listSeriesEpisodes, [seriesId]),
)

/** The id of the episode that the player has shown last. */
export const lastSeenEpisode = state<number | null>('lastSeenEpisode', null)

/** The episode after the given one, if need be in a later season. Null after the very last. */
export const nextEpisode = keyed(
  'nextEpisode',
  (ref: Ref<Async<ListedEpisode | null>>, { seriesId, ...current }: { seriesId: number } & PlacedEpisode) =>
    mapData(ref.watch(seriesEpisodes(seriesId)), (episodes) => episodeAfter(episodes, current)),
)

type PlacedEpisode = Pick<ListedEpisode, 'id' | 'seasonNumber' | 'episodeNumber' | 'title'>

/** Finds the next episode. If each comes in several languages or qualities, the next one is of the same kind. */
export function episodeAfter(episodes: readonly ListedEpisode[], current: PlacedEpisode): ListedEpisode | null {
  const { seasonNumber, episodeNumber } = current
  const next = episodes.find(
    (one) =>
      one.seasonNumber > seasonNumber || (one.seasonNumber === seasonNumber && one.episodeNumber > episodeNumber),
  )
  if (!next) return null
  const copiesOf = (of: PlacedEpisode) =>
    episodes.filter((one) => one.seasonNumber === of.seasonNumber && one.episodeNumber === of.episodeNumber)
  const copies = copiesOf(next)
  if (copies.length === 1) return next
  // Episodes whose titles share the most words are taken for the same language or quality. If the titles tell nothing,
  // the order decides.
  const words = wordsIn(current.title)
  const likeness = copies.map(({ title }) => wordsIn(title).intersection(words).size)
  const likely = copies.filter((_, i) => likeness[i] === Math.max(...likeness))
  const sameInOrder = copies[copiesOf(current).findIndex(({ id }) => id === current.id)]
  return likely.find((one) => one === sameInOrder) ?? likely[0]!
}

const wordsIn = (title: string) => new Set(foldForSearch(title).match(/[\p{L}\p{N}]+/gu))

/** Whether an episode was begun and not watched. It counts as watched once only the closing credits are left. */
export const isInProgress = ({ positionMs, durationMs }: ListedEpisode) =>
  positionMs > 0 && positionMs * 100 < durationMs * 95

/** Finds the episode to play next: the furthest one that was begun, or the one after it if that was watched. */
export function pickNextEpisode(episodes: readonly ListedEpisode[]): ListedEpisode | undefined {
  const last = episodes.findLast(({ positionMs }) => positionMs > 0)
  if (!last) return episodes[0]
  return isInProgress(last) ? last : (episodeAfter(episodes, last) ?? last)
}
