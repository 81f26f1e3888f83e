import { data, withLast, type Async } from '../../../core/state/async.ts'
import { provider, type Ref } from '../../../core/state/container.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import type { AppDatabase, DatabaseMethod } from '../../../platform/app_database.ts'
import { fromDatabase } from '../../../platform/services.ts'
import { effectivePlaylistId } from './playlist_state.ts'
import { unsuitableCategoryIds, withoutCategories } from './category_exclusion.ts'

// Lists of the selected playlist that never show hidden or adult categories, whatever the lock.

/** The 20 channels watched last, the newest first. */
export const recentChannels = provider('recentChannels', (ref: Ref<Async<ListedChannel[]>>) =>
  ownList(ref, (db) => db.channels.listRecentChannels),
)

export const favoriteChannels = provider('favoriteChannels', (ref: Ref<Async<ListedChannel[]>>) =>
  ownList(ref, (db) => db.channels.listFavorites),
)

/** Channels whose past programmes can be watched. */
export const catchupChannels = provider('catchupChannels', (ref: Ref<Async<ListedChannel[]>>) =>
  ownList(ref, (db) => db.channels.listCatchupChannels),
)

function ownList(
  ref: Ref<Async<ListedChannel[]>>,
  method: (db: AppDatabase) => DatabaseMethod<[number, readonly number[]], ListedChannel[]>,
): Async<ListedChannel[]> {
  const playlist = ref.watch(effectivePlaylistId)
  if (playlist.status !== 'data') return withLast(playlist, ref.current())
  if (playlist.value === null) return data([])
  const excluded = ref.watch(unsuitableCategoryIds({ kind: 'live', playlistId: playlist.value }))
  if (excluded.status !== 'data') return withLast(excluded, ref.current())
  return fromDatabase(ref, method, [playlist.value, [...excluded.value]], (rows) =>
    withoutCategories(rows, excluded.value),
  )
}
