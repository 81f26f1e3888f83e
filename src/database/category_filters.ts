import type { Category } from './records.ts'

/** For the WHERE of a list of channels, movies or series; its one value is the list of excluded category ids. */
export const whereCategoryVisible = '(category_id IS NULL OR category_id NOT IN (SELECT value FROM json_each(?)))'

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

type Categories = readonly Pick<Category, 'id' | 'name' | 'isHidden'>[]

/** What can't be told counts as adult: the provider has never named some categories. */
export const isAdultCategory = (pattern: RegExp, name: string) => !name.trim() || matches(pattern, name)

/** The adult categories, while the lock is on and not unlocked; otherwise none. */
export function adultCategoryIds(pattern: RegExp, categories: Categories, isLockOn: boolean, isUnlocked: boolean) {
  const isLocked = isLockOn && !isUnlocked
  return new Set(isLocked ? ids(categories.filter(({ name }) => isAdultCategory(pattern, name))) : [])
}

export function hiddenOrAdultCategoryIds(
  pattern: RegExp,
  categories: Categories,
  isLockOn: boolean,
  isUnlocked: boolean,
) {
  const hidden = categories.filter(({ isHidden }) => isHidden)
  return adultCategoryIds(pattern, categories, isLockOn, isUnlocked).union(new Set(ids(hidden)))
}

/** Hidden and adult categories, whatever the lock; those without a name while it is on. */
export function excludedCategoryIds(pattern: RegExp, categories: Categories, isLockOn = false) {
  return new Set(
    ids(categories.filter(({ name, isHidden }) => isHidden || (name.trim() ? matches(pattern, name) : isLockOn))),
  )
}

const ids = (categories: Categories) => categories.map(({ id }) => id)

// `search`, since `test` starts behind its last match when the pattern has the flag "g".
const matches = (pattern: RegExp, name: string) => name.search(pattern) >= 0
