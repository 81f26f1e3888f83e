import { mapData } from '../../../core/state/async.ts'
import { keyed, state } from '../../../core/state/container.ts'
import { playlistList } from './playlist_state.ts'

/** Unlocked by the PIN, until the program has been in the background for some minutes or ends. */
export const adultContentUnlocked = state('adultContentUnlocked', false)

/** As providers write them in our four languages: "FR| ADULTES", "XXX_VOD", "+18", "للكبار فقط". */
export const builtInAdultPattern = new RegExp(
  [
    // But not "Jeunes adultes", "Adult Swim" and "Adulterio".
    String.raw`(?<!\p{L}|(?:young|jeunes?|j[oó]ven(?:es)?)[\s\-_]+)adult\p{L}{0,2}(?!\p{L}|[\s\-_/]*(?:swim|j[oó]ven|contemporary))`,
    // But not "Essex".
    String.raw`(?<!\p{L})(?:x{3,}|sex[eoy]?)(?!\p{L})`,
    'porn|[eé]r[oó]ti[ckqs]|nsfw',
    // But not "2018+" and "Canal+ 18".
    String.raw`(?<!\p{Nd})(?:18|١٨)\s*(?:\+|ans|años)|(?<!\p{Nd})(?:\+|(?<!\p{L})\+\s+)(?:18|١٨)(?!\p{Nd})`,
    // But not "للكبار والصغار", for old and young.
    String.raw`(?<!و)لل(?:كبار|بالغين)(?!\s*و)|[إا]باحي`,
  ].join('|'),
  'iu',
)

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
