import type { Playlist } from '../../../database/records.ts'
import type { Navigator } from '../../../ui/navigation/navigator.ts'
import { showAppBottomSheet } from '../../../ui/popups/popups.tsx'
import { EditConnectionSheet } from '../presentation/edit_connection_sheet.tsx'

/** Offers another login or address for the playlist. Ends with true when it has one. */
export const openEditConnectionSheet = (navigator: Navigator, playlist: Playlist) =>
  showAppBottomSheet<boolean>(navigator, () => <EditConnectionSheet playlist={playlist} />, {
    height: { initial: 0.7, min: 0.4, max: 0.95 },
  })
