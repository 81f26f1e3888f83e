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
 * What lists leave out. A refresh brings categories and their contents one after the other: as long as nobody can tell what a
 * category is, `has` counts it among them.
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

/** The same list where all may stay. SQL was given the ids alone, and knows nothing of new categories. */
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

/** The adult ones alone, while they are locked: what stays out where hidden categories are shown again. */
export const lockedAdultCategoryIds = whileLocked('lockedAdultCategoryIds', adultCategoryIds)

/** A channel, film or series. */
export interface CatalogueEntry {
  readonly kind: CategoryKind
  readonly id: number
}

/** Why the user may not see an entry now, by the category in which it stands now: a refresh may have moved it. */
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

/** For whoever is about to open an entry, or to hand it on. */
export async function findMask(c: Container, { kind, id }: CatalogueEntry): Promise<Mask> {
  const place = await c.read(appDatabase).categories.findPlace(kind, id)
  return maskIn((provider) => c.read(provider), place)
}

/** For whatever shows an entry, as long as it does. */
export const maskOf = keyed('maskOf', (ref, entry: CatalogueEntry): Async<Mask> =>
  mapData(ref.watch(lastPlaceOf(entry)), (place) => maskIn((provider) => ref.watch(provider), place)),
)

/** Of an entry that is gone while it plays, the place where it stood last tells enough. */
const lastPlaceOf = keyed(
  'lastPlaceOf',
  (ref: Ref<Async<CataloguePlace | null>>, entry: CatalogueEntry): Async<CataloguePlace | null> => {
    const place = ref.watch(placeOf(entry))
    if (place.status !== 'data' || place.value) return place
    const before = ref.current()
    // The first look may find it gone: then nobody knows where it stood.
    return before && valueOr(before, null) ? before : place
  },
)

const placeOf = keyed('placeOf', (ref, { kind, id }: CatalogueEntry) =>
  fromDatabase(ref, (db) => db.categories.findPlace, [kind, id]),
)

/** Whether the lock keeps back what is open. What the user merely hid may stay. */
export const isLockedAway = keyed(
  'isLockedAway',
  (ref, entry: CatalogueEntry | null): boolean =>
    entry !== null && valueOr(ref.watch(maskOf(entry)), null) === 'locked',
)

/**
 * What artwork, suggestions and lists of several categories leave out: hidden and adult ones, whatever the lock. While it
 * is on, also what is among the adults, too.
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
