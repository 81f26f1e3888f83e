import { expect, test } from 'vitest'
import { fixtureSettings } from '../../../core/settings/fixture_settings.ts'
import { settingsStore } from '../../../core/settings/setting.ts'
import { data } from '../../../core/state/async.ts'
import { Container } from '../../../core/state/container.ts'
import type { Playlist } from '../../../database/records.ts'
import { appDatabase } from '../../../platform/services.ts'
import { selectPlaylist, selectRestoredPlaylist } from './playlist_selection.ts'
import { effectivePlaylistId, playlistList } from './playlist_state.ts'
import { keepPlaylistSelected } from './startup_playlist.ts'

test.each([
  { choice: null, after: 2 },
  // The user may also choose the playlist that has taken the deleted one's place.
  { choice: 1, after: 1 },
  { choice: 3, after: 3 },
])('a deleted playlist comes back as the selected one, unless the user has chosen $choice', async (row) => {
  const settings = await fixtureSettings()
  let ids = [1, 2, 3]
  const c = new Container()
    .override(settingsStore, () => settings)
    .override(appDatabase, () => ({ playlists: { markUsed: async () => {} } }) as never)
    .override(playlistList, () => data(ids.map((id) => ({ id }) as Playlist)))
  const list = (present: number[]) => {
    ids = present
    c.invalidate(playlistList)
  }
  keepPlaylistSelected(c)
  selectPlaylist(c, 2)
  list([1, 3])
  expect(c.read(effectivePlaylistId)).toEqual(data(1))
  if (row.choice) selectPlaylist(c, row.choice)
  // The restored playlist may come into the list a little later.
  selectRestoredPlaylist(c, 2)
  list([1, 2, 3])
  expect(c.read(effectivePlaylistId)).toEqual(data(row.after))
  c.dispose()
})
