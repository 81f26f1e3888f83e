import { adultLockSetting, parentalPinSetting } from '../core/settings/app_settings.ts'
import type { Container } from '../core/state/container.ts'
import { isAdultContentLocked, lockClosings } from '../features/library/application/adult_content.ts'
import { isEditing } from '../features/library/application/edit_mode.ts'
import { leaveEditing } from '../features/live/presentation/leave_editing.ts'
import { searchesForgotten } from '../features/search/application/search.ts'
import { closeKeyboard } from '../ui/keyboard/keyboard_state.ts'
import type { Navigator } from '../ui/navigation/navigator.ts'
import { hideAppSnackBar } from '../ui/popups/snack_bar.tsx'

/**
 * Closes all sheets, questions and searches when the adult lock closes, for whatever reason: a sheet may name an adult
 * channel and play it, and a question may have needed the PIN. Pages stay open: each checks itself what it may show.
 */
export function closeAllWithLock(c: Container, navigator: Navigator): () => void {
  const closeAll = () => {
    closeKeyboard(c)
    navigator.closePopups()
    c.update(searchesForgotten, (count) => count + 1)
    if (c.read(isEditing)) leaveEditing(c)
  }
  const stops = [
    c.listen(lockClosings, () => {
      if (!c.read(adultLockSetting) && c.read(parentalPinSetting) === null) return
      closeAll()
      hideAppSnackBar(c)
    }),
    c.listen(isAdultContentLocked, () => c.read(isAdultContentLocked) && closeAll()),
  ]
  return () => stops.forEach((stop) => stop())
}
