import { errorLog, type ErrorLogEntry } from '../../../core/errors/error_log.ts'
import { adultLockSetting } from '../../../core/settings/app_settings.ts'
import { valueOr } from '../../../core/state/async.ts'
import { keyed, provider } from '../../../core/state/container.ts'
import { maskOf } from '../../library/application/category_exclusion.ts'
import { adultContentUnlocked } from '../../library/application/adult_content.ts'

/** The failures of the player, the newest first. While the adult lock is closed, they name no channel that it hides. */
export const shownErrors = provider('shownErrors', (ref): readonly ErrorLogEntry[] => {
  const entries = ref.watch(errorLog)
  if (!ref.watch(adultLockSetting) || ref.watch(adultContentUnlocked)) return entries
  return entries.map((entry) =>
    entry.channelId === null || ref.watch(isOpenChannel(entry.channelId))
      ? entry
      : { ...entry, channelId: null, channelName: null },
  )
})

/** Whether the adult lock leaves a channel visible. False for a channel that is gone or not read yet. */
const isOpenChannel = keyed('isOpenChannel', (ref, id: number): boolean => {
  return valueOr(ref.watch(maskOf({ kind: 'live', id })), 'locked') !== 'locked'
})
