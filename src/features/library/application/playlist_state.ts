import { fromDatabase } from '../../../platform/services.ts'
import { defaultPlaylistSetting } from '../../../core/settings/app_settings.ts'
import { latestOf, mapData, valueOr, type Async } from '../../../core/state/async.ts'
import { keyed, provider, state, type Ref } from '../../../core/state/container.ts'
import {
  categoryFromRow,
  playlistFromRow,
  type CategoryKind,
  type Playlist,
  type StoredPlaylist,
} from '../../../database/records.ts'

export const selectedPlaylistId = state<number | null>('selectedPlaylistId', null)

/** The playlists that aren't deleted, in the user's order. */
export const playlistList = provider('playlistList', (ref) =>
  fromDatabase(
    ref,
    (db) => db.playlists.selectLivePlaylists,
    [],
    (rows) => rows.map(playlistOf),
  ),
)

const known = new WeakMap<StoredPlaylist, Playlist>()

/**
 * Makes a playlist from its row, or gives the one made before: each change brings all rows again, perhaps thousands.
 */
function playlistOf(row: StoredPlaylist): Playlist {
  const playlist = known.get(row) ?? playlistFromRow(row)
  known.set(row, playlist)
  return playlist
}

/** The selected playlist if it is still there, else the default one, else the first. */
export const effectivePlaylistId = provider(
  'effectivePlaylistId',
  (ref: Ref<Async<number | null>>): Async<number | null> => {
    const wanted = [ref.watch(selectedPlaylistId), ref.watch(defaultPlaylistSetting)]
    const next = mapData(ref.watch(playlistList), (list) => choosePlaylist(list, wanted)?.id ?? null)
    const before = ref.current()
    // If the playlist stays the same, so does this value. Otherwise all lists of its content would start anew.
    return before?.status === 'data' && before.value === valueOr(next, undefined) ? before : next
  },
)

/** A playlist by its id. Undefined if it was deleted, and until the playlists are loaded. */
export const playlistById = keyed('playlistById', (ref, id: number | null): Playlist | undefined =>
  valueOr(latestOf(ref.watch(playlistList)), []).find((playlist) => playlist.id === id),
)

export const effectivePlaylist = provider('effectivePlaylist', (ref) =>
  ref.watch(playlistById(valueOr(ref.watch(effectivePlaylistId), null))),
)

/** The first wanted playlist that is in the list, else the list's first. */
export function choosePlaylist<P extends { id: number }>(
  list: readonly P[],
  wanted: readonly (number | null)[],
): P | undefined {
  for (const id of wanted) {
    const found = list.find((playlist) => playlist.id === id)
    if (found) return found
  }
  return list[0]
}

/** A playlist's categories of a kind, in their order. */
export const categoriesByKind = keyed(
  'categoriesByKind',
  (ref, { kind, playlistId }: { kind: CategoryKind; playlistId: number }) =>
    fromDatabase(
      ref,
      (db) => db.categories.selectCategories,
      [playlistId, kind],
      (rows) => rows.map(categoryFromRow),
    ),
  { keepMs: Infinity },
)
