import type { Category } from './records.ts'

/** For the WHERE of a list of channels, movies or series; its one value is the list of excluded category ids. */
export const whereCategoryVisible = '(category_id IS NULL OR category_id NOT IN (SELECT value FROM json_each(?)))'

/** What `name.search(pattern)` takes. */
export interface NamePattern {
  [Symbol.search](name: string): number
}

const eighteen = String.raw`(?<!\p{Nd})(?:18|١٨|۱۸)(?!\p{Nd})`
const kids = String.raw`(?:kids?|child(?:ren)?|famil\p{L}+|enfants?|nin[oa]s?|criancas?|bambini|kinder|дет\p{L}+)`
const grownUps = String.raw`(?:adult\p{L}{0,2}|erwachsene\p{L}?|взросл\p{L}+)`
const and = String.raw`[\s_]*(?:[&+]|(?<!\p{L})(?:and|et|[yeiи]|und)(?!\p{L}))[\s_]*`

/** Parts of names that say nothing of what is for adults alone. */
const harmless = new RegExp(
  [
    String.raw`(?:young|jeunes?|jove(?:m|ns?|nes)|junge|giovani|молоды\p{L}+)[\s_-]+${grownUps}`,
    String.raw`anima[tcz]\p{L}+[\s_-]+(?:(?:pour|para|per)\s+)?adult\p{L}{0,2}`,
    String.raw`adult\p{L}{0,2}[\s_/-]*(?:swim|animat\p{L}+|contemporary|education|joven)`,
    String.raw`(?<!\p{L})sex[\s_-]+education`,
    `${kids}${and}${grownUps}|${grownUps}${and}${kids}`,
  ].join('|'),
  'giu',
)

/** What some providers write without a space: "XXXMOVIES". */
const joined = '(?:only|movie|film|vod|tv|hd|xxx|adult)'

/** In plain letters, as `plainName` gives them: "FR| ADULTES", "XXX_VOD", "+18", "للكبار فقط". */
const adult = new RegExp(
  [
    // But not "Adulterio".
    String.raw`(?<!\p{L})adult(?:\p{L}{0,2}(?!\p{L})|s?${joined})|erwachsen|взросл|yetiskin|doros[lł]|volwassen|ενηλικ|成人`,
    // But not "Essex". Cyrillic has an X, too.
    String.raw`(?<!\p{L})(?:[xх]{3,}|sex(?:[eoy]|film\p{L}*)?|секс|films?\s+x(?!\W*men))(?!\p{L})|xxx${joined}|(?<!\p{L})x[\s_-]*rated`,
    'porn|порно|erot[iy][ckqsz]|эроти|nsfw|hentai|playboy|hustler|brazzers|dorcel|🔞',
    // But not "2018+" and "Canal+ 18".
    String.raw`${eighteen}\s*(?:[+➕]|plus|ans|anos|anni|jahre)|(?:[+➕]|(?<!\p{L})[+➕]\s+)${eighteen}`,
    String.raw`(?<!\p{L})(?:fsk|ab|vm|over|(?:moins|plus|ma[yi]ores|menores) de|minori di)[\s.:-]*${eighteen}(?!\s*(?::|uhr))`,
    // But not "للكبار والصغار", for old and young.
    String.raw`(?<!و)لل(?:كبار|بالغين|راشدين)(?!\s*و)|كبار\s*فقط|اباحي`,
  ].join('|'),
  'iu',
)

/** Letters that are wide, bold, accented, drawn out or stand apart ("X X X") are the same to whoever reads them. */
const plainName = (name: string) =>
  name
    .normalize('NFKD')
    .replace(/[\p{M}\p{Cf}ـ]/gu, '')
    .replace(/(?<!\p{L})\p{L}(?:[\s._*-]\p{L}(?!\p{L}))+/gu, (letters) => letters.replace(/\P{L}/gu, ''))

export const builtInAdultPattern: NamePattern = {
  [Symbol.search]: (name) => plainName(name).replace(harmless, ' ').search(adult),
}

/** The user's own pattern for names of adult categories. An empty or invalid one gives the built-in pattern. */
export function compileAdultCategoryPattern(text: string | null | undefined): NamePattern {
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
export const isAdultCategory = (pattern: NamePattern, name: string) => !name.trim() || matches(pattern, name)

/** The adult categories, while the lock is on and not unlocked; otherwise none. */
export function adultCategoryIds(pattern: NamePattern, categories: Categories, isLockOn: boolean, isUnlocked: boolean) {
  const isLocked = isLockOn && !isUnlocked
  return new Set(isLocked ? ids(categories.filter(({ name }) => isAdultCategory(pattern, name))) : [])
}

export function hiddenOrAdultCategoryIds(
  pattern: NamePattern,
  categories: Categories,
  isLockOn: boolean,
  isUnlocked: boolean,
) {
  const hidden = categories.filter(({ isHidden }) => isHidden)
  return adultCategoryIds(pattern, categories, isLockOn, isUnlocked).union(new Set(ids(hidden)))
}

/** Hidden and adult categories, whatever the lock; those without a name while it is on. */
export function excludedCategoryIds(pattern: NamePattern, categories: Categories, isLockOn = false) {
  return new Set(
    ids(categories.filter(({ name, isHidden }) => isHidden || (name.trim() ? matches(pattern, name) : isLockOn))),
  )
}

const ids = (categories: Categories) => categories.map(({ id }) => id)

// `search`, since `test` starts behind its last match when the pattern has the flag "g".
const matches = (pattern: NamePattern, name: string) => name.search(pattern) >= 0
