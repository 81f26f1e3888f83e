import type { Category } from './records.ts'

/** For the WHERE of a list of channels, movies or series; its one value is the list of excluded category ids. */
export const whereCategoryVisible = '(category_id IS NULL OR category_id NOT IN (SELECT value FROM json_each(?)))'

type Categories = readonly Pick<Category, 'id' | 'name' | 'isHidden'>[]

/** The adult categories, while the lock is on and not unlocked; otherwise none. */
export function adultCategoryIds(pattern: RegExp, categories: Categories, isLockOn: boolean, isUnlocked: boolean) {
  return new Set(isLockOn && !isUnlocked ? ids(categories.filter(isAdult(pattern))) : [])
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

/** Hidden and adult categories, whatever the lock. */
export function excludedCategoryIds(pattern: RegExp, categories: Categories) {
  return hiddenOrAdultCategoryIds(pattern, categories, true, false)
}

const ids = (categories: Categories) => categories.map(({ id }) => id)

// `search`, since `test` starts behind its last match when the pattern has the flag "g".
const isAdult =
  (pattern: RegExp) =>
  ({ name }: { name: string }) =>
    name !== '' && name.search(pattern) >= 0
