import type { Playlist } from '../../../database/records.ts'
import type { Navigator } from '../../../ui/navigation/navigator.ts'
import { showAppBottomSheet } from '../../../ui/popups/popups.tsx'
import { EditConnectionSheet } from '../presentation/edit_connection_sheet.tsx'

/** Lets the user change the playlist's login or address. Resolves with true once the change is saved. */
export const openEditConnectionSheet = (navigator: Navigator, playlist: Playlist) =>
  showAppBottomSheet<boolean>(navigator, () => <EditConnectionSheet playlist={playlist} />, {
    height: { initial: 0.7, min: 0.4, max: 0.95 },
  })
