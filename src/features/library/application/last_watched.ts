import { data, withLast, type Async } from '../../../core/state/async.ts'
import { provider, type Ref } from '../../../core/state/container.ts'
import { fromDatabase } from '../../../platform/services.ts'
import { effectivePlaylistId } from './playlist_state.ts'

/** The channel of the selected playlist that was watched last, even if it is hidden by now. */
export const lastWatchedChannelId = provider(
  'lastWatchedChannelId',
  (ref: Ref<Async<number | null>>): Async<number | null> => {
    const playlist = ref.watch(effectivePlaylistId)
    if (playlist.status !== 'data') return withLast(playlist, ref.current())
    if (playlist.value === null) return data(null)
    return fromDatabase(ref, (db) => db.channels.findLastWatchedId, [playlist.value])
  },
)
