import { mapData } from '../../../core/state/async.ts'
import { keyed, provider, state, type Container } from '../../../core/state/container.ts'
import { adultLockSetting } from '../../../core/settings/app_settings.ts'
import { compileAdultCategoryPattern, type NamePattern } from '../../../database/category_filters.ts'
import { playlistList } from './playlist_state.ts'

/** Whether the PIN has unlocked adult content. That ends with the program, or after minutes in the background. */
export const adultContentUnlocked = state('adultContentUnlocked', false)

export const isAdultContentLocked = provider(
  'isAdultContentLocked',
  (ref) => ref.watch(adultLockSetting) && !ref.watch(adultContentUnlocked),
)

/** Counts how often the adult lock was closed, even if it was closed already: sheets and searches close each time. */
export const lockClosings = state('lockClosings', 0)

export function closeAdultLock(c: Container) {
  c.batch(() => {
    c.set(adultContentUnlocked, false)
    c.update(lockClosings, (count) => count + 1)
  })
}

/** The pattern that recognises adult categories by their names. Each playlist can have its own. */
export const adultCategoryPattern = keyed('adultCategoryPattern', (ref, playlistId: number): NamePattern => {
  const own = mapData(ref.watch(playlistList), (list) => list.find(({ id }) => id === playlistId)?.adultRegex)
  // While the list of playlists is read again, the last pattern holds, so that nothing is unlocked.
  return compileAdultCategoryPattern(own.status === 'data' ? own.value : own.last?.value)
})
