import { mapData, valueOr, type Async } from '../../../core/state/async.ts'
import { keyed, type Container, type Provider, type Ref } from '../../../core/state/container.ts'
import { adultLockSetting } from '../../../core/settings/app_settings.ts'
import type { CataloguePlace } from '../../../database/category_dao.ts'
import {
  adultCategoryIds,
  amongAdults,
  excludedCategoryIds,
  hiddenOrAdultCategoryIds,
  isAdultCategory,
} from '../../../database/category_filters.ts'
import type { Category, CategoryKind } from '../../../database/records.ts'
import { appDatabase, fromDatabase } from '../../../platform/services.ts'
import { adultCategoryPattern, adultContentUnlocked, isAdultContentLocked } from './adult_content.ts'
import { categoriesByKind } from './playlist_state.ts'

interface CategoriesKey {
  kind: CategoryKind
  playlistId: number
}

/**
 * The ids of categories that lists leave out. `has` is also true for unknown categories: during a refresh, a channel or
 * film may be there before its category is known, which may be an adult one.
 */
class LeftOutCategories extends Set<number> {
  readonly #shown: ReadonlySet<number>

  constructor(ids: ReadonlySet<number>, known: readonly Category[]) {
    super(ids)
    this.#shown = new Set([amongAdults, ...known.map(({ id }) => id)]).difference(ids)
  }

  override has(id: number) {
    return !this.#shown.has(id)
  }
}

/**
 * Removes the rows of left-out categories. Rows that SQL has filtered need this, too: SQL gets only the ids of known
 * categories, and lets unknown ones through. If all rows may stay, the same array is returned.
 */
export function withoutCategories<T extends { readonly categoryId: number | null; readonly isAmongAdults?: boolean }>(
  rows: T[],
  leftOut: ReadonlySet<number>,
): T[] {
  const isLeftOut = ({ categoryId, isAmongAdults }: T) =>
    (categoryId !== null && leftOut.has(categoryId)) || (isAmongAdults && leftOut.has(amongAdults))
  return rows.some(isLeftOut) ? rows.filter((row) => !isLeftOut(row)) : rows
}

const whileLocked = (name: string, leftOutIds: typeof adultCategoryIds) =>
  keyed(name, (ref, key: CategoriesKey): Async<ReadonlySet<number>> => {
    const pattern = ref.watch(adultCategoryPattern(key.playlistId))
    const isLockOn = ref.watch(adultLockSetting)
    const isUnlocked = ref.watch(adultContentUnlocked)
    return mapData(ref.watch(categoriesByKind(key)), (categories) => {
      const ids = leftOutIds(pattern, categories, isLockOn, isUnlocked)
      return isLockOn && !isUnlocked ? new LeftOutCategories(ids, categories) : ids
    })
  })

/** The categories that lists leave out: hidden ones, and adult ones while these are locked. */
export const lockedCategoryIds = whileLocked('lockedCategoryIds', hiddenOrAdultCategoryIds)

/** The adult categories, while they are locked. For lists that show hidden categories again. */
export const lockedAdultCategoryIds = whileLocked('lockedAdultCategoryIds', adultCategoryIds)

/** A channel, film or series. */
export interface CatalogueEntry {
  readonly kind: CategoryKind
  readonly id: number
}

/** Why the user may not see an entry, or null if he may. The entry's present category decides, not an earlier one. */
export type Mask = 'locked' | 'hidden' | null

function maskIn(read: <T>(provider: Provider<T>) => T, place: CataloguePlace | null): Mask {
  const isLocked = read(isAdultContentLocked)
  if (!place) return isLocked ? 'locked' : null
  const { playlistId, category, isAmongAdults } = place
  if (isLocked && isAmongAdults) return 'locked'
  if (!category) return null
  if (isLocked && isAdultCategory(read(adultCategoryPattern(playlistId)), category.name)) return 'locked'
  return category.isHidden ? 'hidden' : null
}

/** The present mask of an entry, for whoever is about to open it or to hand it on. */
export async function findMask(c: Container, { kind, id }: CatalogueEntry): Promise<Mask> {
  const place = await c.read(appDatabase).categories.findPlace(kind, id)
  return maskIn((provider) => c.read(provider), place)
}

/** The mask of an entry, kept up to date for whatever shows the entry. */
export const maskOf = keyed('maskOf', (ref, entry: CatalogueEntry): Async<Mask> =>
  mapData(ref.watch(lastPlaceOf(entry)), (place) => maskIn((provider) => ref.watch(provider), place)),
)

/** The category of an entry. If the entry disappears while it plays, its last category stays. */
const lastPlaceOf = keyed(
  'lastPlaceOf',
  (ref: Ref<Async<CataloguePlace | null>>, entry: CatalogueEntry): Async<CataloguePlace | null> => {
    const place = ref.watch(placeOf(entry))
    if (place.status !== 'data' || place.value) return place
    const before = ref.current()
    // An entry that was gone from the start has no last category.
    return before && valueOr(before, null) ? before : place
  },
)

const placeOf = keyed('placeOf', (ref, { kind, id }: CatalogueEntry) =>
  fromDatabase(ref, (db) => db.categories.findPlace, [kind, id]),
)

/** Whether the adult lock forbids the entry that is open. What the user merely hid may stay open. */
export const isLockedAway = keyed(
  'isLockedAway',
  (ref, entry: CatalogueEntry | null): boolean =>
    entry !== null && valueOr(ref.watch(maskOf(entry)), null) === 'locked',
)

/**
 * Categories that artwork, suggestions and lists of several categories leave out: hidden and adult ones, even while the
 * PIN has unlocked these. If the adult lock is on, titles that also stand in an adult category are left out, too.
 */
export const unsuitableCategoryIds = keyed(
  'unsuitableCategoryIds',
  (ref, key: CategoriesKey): Async<ReadonlySet<number>> => {
    const pattern = ref.watch(adultCategoryPattern(key.playlistId))
    const isLockOn = ref.watch(adultLockSetting)
    return mapData(ref.watch(categoriesByKind(key)), (categories) => {
      const ids = excludedCategoryIds(pattern, categories, isLockOn)
      return new LeftOutCategories(isLockOn && key.kind !== 'live' ? ids.add(amongAdults) : ids, categories)
    })
  },
)
