import { mapData } from '../../../core/state/async.ts'
import { keyed, provider, state, type Container } from '../../../core/state/container.ts'
import { adultLockSetting } from '../../../core/settings/app_settings.ts'
import { compileAdultCategoryPattern, type NamePattern } from '../../../database/category_filters.ts'
import { playlistList } from './playlist_state.ts'

/** Unlocked by the PIN, until the program has been in the background for some minutes or ends. */
export const adultContentUnlocked = state('adultContentUnlocked', false)

export const isAdultContentLocked = provider(
  'isAdultContentLocked',
  (ref) => ref.watch(adultLockSetting) && !ref.watch(adultContentUnlocked),
)

/** How often the lock has closed, also where it was closed already: what the PIN has opened closes each time. */
export const lockClosings = state('lockClosings', 0)

export function closeAdultLock(c: Container) {
  c.batch(() => {
    c.set(adultContentUnlocked, false)
    c.update(lockClosings, (count) => count + 1)
  })
}

/** Each playlist can have its own. */
export const adultCategoryPattern = keyed('adultCategoryPattern', (ref, playlistId: number): NamePattern => {
  const own = mapData(ref.watch(playlistList), (list) => list.find(({ id }) => id === playlistId)?.adultRegex)
  // While the list is read again, nothing comes unlocked.
  return compileAdultCategoryPattern(own.status === 'data' ? own.value : own.last?.value)
})
