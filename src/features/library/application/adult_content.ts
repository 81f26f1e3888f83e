import { mapData } from '../../../core/state/async.ts'
import { keyed, state } from '../../../core/state/container.ts'
import { playlistList } from './playlist_state.ts'

/** Unlocked by the PIN, until the program has been in the background for some minutes or ends. */
export const adultContentUnlocked = state('adultContentUnlocked', false)

/** Names such as "Adults", "XXX Live" and "18+", but not "Adult Swim". */
export const builtInAdultPattern = /\badults?\b(?![\s\-_/]*swim\b)|\bxxx\b|porn|erotic|nsfw|18\s*\+|\+\s*18/i

/** The user's own pattern for names of adult categories. An empty or invalid one gives the built-in pattern. */
export function compileAdultCategoryPattern(text: string | null | undefined): RegExp {
  const trimmed = text?.trim()
  if (!trimmed) return builtInAdultPattern
  try {
    return new RegExp(trimmed, 'i')
  } catch {
    return builtInAdultPattern
  }
}

/** Each playlist can have its own. */
export const adultCategoryPattern = keyed('adultCategoryPattern', (ref, playlistId: number): RegExp => {
  const own = mapData(ref.watch(playlistList), (list) => list.find(({ id }) => id === playlistId)?.adultRegex)
  // While the list is read again, nothing comes unlocked.
  return compileAdultCategoryPattern(own.status === 'data' ? own.value : own.last?.value)
})
