import { allData, data, mapData, valueOr, withLast, type Async } from '../../../core/state/async.ts'
import { byKey, keyed, state, type Container, type Ref } from '../../../core/state/container.ts'
import { adultLockSetting } from '../../../core/settings/app_settings.ts'
import type { Category } from '../../../database/records.ts'
import type { ListedTitle } from '../../../database/title_dao.ts'
import type { AppDatabase, DatabaseMethod } from '../../../platform/app_database.ts'
import { fromDatabase } from '../../../platform/services.ts'
import { unsuitableCategoryIds, withoutCategories } from '../../library/application/category_exclusion.ts'
import { categoriesByKind } from '../../library/application/playlist_state.ts'
import { browseCategories, openCategory, selectCategory } from './browse_categories.ts'
import { browseRules, type Shelf } from './browse_section.ts'

/** The categories that lists of mixed categories leave out: hidden and adult ones, whether the lock is on or not. */
export const unsuitableIds = ({ section, playlistId }: Shelf) =>
  unsuitableCategoryIds({ kind: browseRules[section].categoryKind, playlistId })

/**
 * A list of titles from several categories. `method` gets the playlist, the ids of the categories to leave out, and
 * `rest`.
 */
export function mixedList<T extends Pick<ListedTitle, 'categoryId'>, Rest extends unknown[]>(
  ref: Ref<Async<T[]>>,
  shelf: Shelf,
  method: (db: AppDatabase) => DatabaseMethod<[number, readonly number[], ...Rest], T[]>,
  ...rest: Rest
): Async<T[]> {
  const excluded = ref.watch(unsuitableIds(shelf))
  if (excluded.status !== 'data') return withLast(excluded, ref.current())
  const shown = (rows: T[]) => withoutCategories(rows, excluded.value)
  // Also filters the old rows, which stay until the new ones are there: the lock may have closed since.
  return mapData(fromDatabase(ref, method, [shelf.playlistId, [...excluded.value], ...rest], shown), shown)
}

const kept = { keepMs: Infinity }

const newestTitles = keyed(
  'newestTitles',
  (ref, shelf: Shelf) => mixedList<ListedTitle, [number]>(ref, shelf, (db) => db[shelf.section].listNewestTitles, 18),
  kept,
)

const topRatedTitles = keyed(
  'topRatedTitles',
  (ref, shelf: Shelf) =>
    mixedList<ListedTitle, [number]>(
      ref,
      shelf,
      (db) => db[shelf.section].listTopRatedTitles,
      browseRules[shelf.section].topRated,
    ),
  kept,
)

/** How many titles each category has. The key null stands for titles without a category. */
export const titleCounts = keyed(
  'titleCounts',
  (ref, { section, playlistId }: Shelf) =>
    fromDatabase(
      ref,
      (db) => db[section].countByCategory,
      [playlistId, ref.watch(adultLockSetting)],
      (counts): ReadonlyMap<number | null, number> => new Map(counts),
    ),
  kept,
)

export interface AllTitles {
  readonly newest: readonly ListedTitle[]
  readonly topRated: readonly ListedTitle[]
  /** Categories that have enough titles for a rail of their own. */
  readonly categories: readonly { readonly category: Category; readonly count: number }[]
}

/** What a section shows while no category is open. */
export const allTitles = keyed(
  'allTitles',
  (ref: Ref<Async<AllTitles>>, shelf: Shelf): Async<AllTitles> => {
    const lists = [ref.watch(newestTitles(shelf)), ref.watch(topRatedTitles(shelf))] as const
    const groups = [ref.watch(browseCategories(shelf)), ref.watch(unsuitableIds(shelf))] as const
    const known = allData([...lists, ...groups, ref.watch(titleCounts(shelf))])
    if (known.status !== 'data') return withLast(known, ref.current())
    return mapData(known, ([newest, topRated, categories, unsuitable, counts]) => ({
      newest,
      topRated,
      categories: categories
        .map((category) => ({ category, count: counts.get(category.id) ?? 0 }))
        .filter(({ category, count }) => count >= fewestInRail && !unsuitable.has(category.id)),
    }))
  },
  kept,
)
const fewestInRail = 4

/** Some titles of a category: `step` of them at first, and as many more each time the user comes near the end. */
interface CategoryPart extends Shelf {
  readonly categoryId: number
  readonly step: number
}

/** The titles of a category, in a rail among others. */
export const railOf = (shelf: Shelf, categoryId: number): CategoryPart => ({
  ...shelf,
  categoryId,
  step: browseRules[shelf.section].railStep,
})
/** The titles of a category, on a page of their own. */
export const pageOf = (shelf: Shelf, categoryId: number): CategoryPart => ({ ...shelf, categoryId, step: 60 })

const shownCount = byKey((part: CategoryPart) => state(`shownCount(${JSON.stringify(part)})`, part.step))

export const categoryTitles = keyed('categoryTitles', (ref, part: CategoryPart) => {
  const { section, playlistId, categoryId } = part
  const isLockOn = ref.watch(adultLockSetting)
  const shown = (titles: ListedTitle[]) => (isLockOn ? titles.filter(({ isAmongAdults }) => !isAmongAdults) : titles)
  const args: [number, number, boolean, number] = [playlistId, categoryId, isLockOn, ref.watch(shownCount(part))]
  return mapData(
    fromDatabase(ref, (db) => db[section].listCategoryTitles, args, shown),
    shown,
  )
})

/** Shows the next titles of a category, if it has more. Called when the user comes near the last ones. */
export function showMoreTitles(c: Container, part: CategoryPart) {
  const count = c.read(shownCount(part))
  if (valueOr(c.read(categoryTitles(part)), []).length >= count) c.set(shownCount(part), count + part.step)
}

/** The open category with its titles. Its `category` is null while all categories are shown. */
export interface OpenPage {
  readonly category: Category | null
  readonly titles: readonly ListedTitle[]
}

export const openPage = keyed(
  'openPage',
  (ref: Ref<Async<OpenPage>>, shelf: Shelf): Async<OpenPage> => {
    const open = ref.watch(openCategory(shelf))
    if (open.status !== 'data') return withLast(open, ref.current())
    const { value: category } = open
    if (!category) return data({ category, titles: [] })
    const titles = ref.watch(categoryTitles(pageOf(shelf, category.id)))
    if (titles.status !== 'data' && !titles.last) return withLast(titles, ref.current())
    return mapData(titles, (some) => ({ category, titles: some }))
  },
  kept,
)

/** Opens a category with its first titles, or all categories for null. A category that is open stays as it is. */
export function openCategoryPage(c: Container, shelf: Shelf, categoryId: number | null) {
  const isOpen = categoryId === valueOr(c.read(openCategory(shelf)), null)?.id
  if (categoryId !== null && !isOpen) c.set(shownCount(pageOf(shelf, categoryId)), pageOf(shelf, categoryId).step)
  c.set(categoryOfRail(shelf), null)
  selectCategory(c, shelf, categoryId)
}

/** The category that the user opened with the button of its rail, so that Back leads to the rails. Null otherwise. */
const categoryOfRail = byKey((shelf: Shelf) => state<number | null>(`categoryOfRail(${JSON.stringify(shelf)})`, null))

export function openRail(c: Container, shelf: Shelf, categoryId: number) {
  openCategoryPage(c, shelf, categoryId)
  c.set(categoryOfRail(shelf), categoryId)
}

/** If a category was opened from its rail, shows all rails again and returns its id. Otherwise only returns null. */
export function closeRail(c: Container, shelf: Shelf): number | null {
  const categoryId = c.read(categoryOfRail(shelf))
  if (categoryId === null || valueOr(c.read(openCategory(shelf)), null)?.id !== categoryId) return null
  openCategoryPage(c, shelf, null)
  return categoryId
}

const topRatedInCategory = keyed('topRatedInCategory', (ref, { section, playlistId, categoryId }: CategoryPart) =>
  fromDatabase(ref, (db) => db[section].listTopRatedInCategory, [
    playlistId,
    categoryId,
    ref.watch(adultLockSetting),
    browseRules[section].topRated,
  ]),
)

type Featured = ListedTitle | null | undefined

/**
 * The title in the large picture until the user moves through the titles: a well-rated one that has a picture. Null
 * when there are no titles, undefined until that is known.
 */
export const featuredTitle = keyed('featuredTitle', (ref: Ref<Featured>, shelf: Shelf): Featured => {
  const open = ref.watch(openPage(shelf))
  const before = ref.current()
  if (open.status !== 'data') return before
  const { category, titles } = open.value
  const best = ref.watch(category ? topRatedInCategory(pageOf(shelf, category.id)) : topRatedTitles(shelf))
  const others = category ? data(titles) : ref.watch(newestTitles(shelf))
  if (best.status !== 'data' || others.status !== 'data') return before
  return [...best.value, ...others.value].find(({ posterUrl }) => posterUrl) ?? others.value[0] ?? null
})

/** Reads the section's titles and categories again after a failure. */
export function readTitlesAgain(c: Container, shelf: Shelf) {
  const { section, playlistId } = shelf
  const open = valueOr(c.read(openCategory(shelf)), null)
  c.batch(() => {
    c.invalidate(categoriesByKind({ kind: browseRules[section].categoryKind, playlistId }))
    for (const list of [newestTitles, topRatedTitles, titleCounts]) c.invalidate(list(shelf))
    if (open) c.invalidate(categoryTitles(pageOf(shelf, open.id)))
  })
}
