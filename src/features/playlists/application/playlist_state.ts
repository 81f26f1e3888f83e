import { appDatabase } from '../../../app/platform_state.ts'
import { defaultPlaylistSetting } from '../../../core/settings/app_settings.ts'
import { mapData, type Async } from '../../../core/state/async.ts'
import { provider, state, type Ref } from '../../../core/state/container.ts'
import { fromStream } from '../../../core/state/sources.ts'
import { playlistFromRow, type Playlist } from '../../../database/records.ts'

export const selectedPlaylistId = state<number | null>('selectedPlaylistId', null)

/** The playlists that aren't deleted, in the user's order. */
export const playlistList = provider('playlistList', (ref: Ref<Async<Playlist[]>>): Async<Playlist[]> => {
  const { playlists } = ref.watch(appDatabase)
  return fromStream(ref, (emit, fail) =>
    playlists.selectLivePlaylists.watch([], (rows) => emit(rows.map(playlistFromRow)), fail),
  )
})

/** The selected playlist if it is still there, else the default one, else the first. */
export const effectivePlaylistId = provider('effectivePlaylistId', (ref): Async<number | null> => {
  const wanted = [ref.watch(selectedPlaylistId), ref.watch(defaultPlaylistSetting)]
  return mapData(ref.watch(playlistList), (list) => {
    const ids = list.map(({ id }) => id)
    return wanted.find((id) => id !== null && ids.includes(id)) ?? ids[0] ?? null
  })
})
