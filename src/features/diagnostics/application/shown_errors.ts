import { errorLog, type ErrorLogEntry } from '../../../core/errors/error_log.ts'
import { adultLockSetting } from '../../../core/settings/app_settings.ts'
import { valueOr } from '../../../core/state/async.ts'
import { keyed, provider } from '../../../core/state/container.ts'
import { maskOf } from '../../library/application/category_exclusion.ts'
import { adultContentUnlocked } from '../../library/application/adult_content.ts'

/** The failures of the player, the newest first. While the lock is closed, they name no channel that it keeps back. */
export const shownErrors = provider('shownErrors', (ref): readonly ErrorLogEntry[] => {
  const entries = ref.watch(errorLog)
  if (!ref.watch(adultLockSetting) || ref.watch(adultContentUnlocked)) return entries
  return entries.map((entry) =>
    entry.channelId === null || ref.watch(isOpenChannel(entry.channelId))
      ? entry
      : { ...entry, channelId: null, channelName: null },
  )
})

/** Of one that is gone, or not read yet, nobody can tell. */
const isOpenChannel = keyed('isOpenChannel', (ref, id: number): boolean => {
  return valueOr(ref.watch(maskOf({ kind: 'live', id })), 'locked') !== 'locked'
})
