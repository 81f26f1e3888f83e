import { data, withLast, type Async } from '../../../core/state/async.ts'
import { provider, type Ref } from '../../../core/state/container.ts'
import type { ChannelRow } from '../../../database/schema.ts'
import { fromDatabase } from '../../../platform/services.ts'
import { effectivePlaylistId } from '../../playlists/application/playlist_state.ts'
import { unsuitableCategoryIds } from './category_exclusion.ts'

/** Of the selected playlist, even if it is hidden by now. */
export const lastWatchedChannelId = provider(
  'lastWatchedChannelId',
  (ref: Ref<Async<number | null>>): Async<number | null> => {
    const playlist = ref.watch(effectivePlaylistId)
    if (playlist.status !== 'data') return withLast(playlist, ref.current())
    if (playlist.value === null) return data(null)
    return fromDatabase(ref, (db) => db.channels.findLastWatchedId, [playlist.value])
  },
)

/** The 20 watched last that may be shown anywhere, newest first. */
export const recentChannels = provider('recentChannels', (ref: Ref<Async<ChannelRow[]>>): Async<ChannelRow[]> => {
  const playlist = ref.watch(effectivePlaylistId)
  if (playlist.status !== 'data') return withLast(playlist, ref.current())
  if (playlist.value === null) return data([])
  const excluded = ref.watch(unsuitableCategoryIds({ kind: 'live', playlistId: playlist.value }))
  if (excluded.status !== 'data') return withLast(excluded, ref.current())
  return fromDatabase(ref, (db) => db.channels.watchRecentChannels, [playlist.value, [...excluded.value]])
})
