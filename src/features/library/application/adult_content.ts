import { mapData } from '../../../core/state/async.ts'
import { keyed, state } from '../../../core/state/container.ts'
import { compileAdultCategoryPattern, type NamePattern } from '../../../database/category_filters.ts'
import { playlistList } from './playlist_state.ts'

/** Unlocked by the PIN, until the program has been in the background for some minutes or ends. */
export const adultContentUnlocked = state('adultContentUnlocked', false)

/** Each playlist can have its own. */
export const adultCategoryPattern = keyed('adultCategoryPattern', (ref, playlistId: number): NamePattern => {
  const own = mapData(ref.watch(playlistList), (list) => list.find(({ id }) => id === playlistId)?.adultRegex)
  // While the list is read again, nothing comes unlocked.
  return compileAdultCategoryPattern(own.status === 'data' ? own.value : own.last?.value)
})
