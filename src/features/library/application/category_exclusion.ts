import { mapData, valueOr, type Async } from '../../../core/state/async.ts'
import { keyed } from '../../../core/state/container.ts'
import { adultLockSetting } from '../../../core/settings/app_settings.ts'
import { adultCategoryIds, excludedCategoryIds, hiddenOrAdultCategoryIds } from '../../../database/category_filters.ts'
import type { CategoryKind } from '../../../database/records.ts'
import { adultCategoryPattern, adultContentUnlocked } from './adult_content.ts'
import { categoriesByKind } from './playlist_state.ts'

interface CategoriesKey {
  kind: CategoryKind
  playlistId: number
}

const whileLocked = (name: string, leftOutIds: typeof adultCategoryIds) =>
  keyed(name, (ref, key: CategoriesKey): Async<ReadonlySet<number>> => {
    const pattern = ref.watch(adultCategoryPattern(key.playlistId))
    const isLockOn = ref.watch(adultLockSetting)
    const isUnlocked = ref.watch(adultContentUnlocked)
    return mapData(ref.watch(categoriesByKind(key)), (categories) =>
      leftOutIds(pattern, categories, isLockOn, isUnlocked),
    )
  })

/** The categories that lists leave out: hidden ones, and adult ones while these are locked. */
export const lockedCategoryIds = whileLocked('lockedCategoryIds', hiddenOrAdultCategoryIds)

/** The adult ones alone, while they are locked: what stays out where hidden categories are shown again. */
export const lockedAdultCategoryIds = whileLocked('lockedAdultCategoryIds', adultCategoryIds)

/** Where something that is open stands in the catalogue. */
export interface CataloguePlace extends CategoriesKey {
  categoryId: number | null
}

/** Whether the lock keeps that back now. What the user merely hid may stay open. */
export const isLockedAway = keyed('isLockedAway', (ref, { kind, playlistId, categoryId }: CataloguePlace): boolean => {
  if (categoryId === null) return false
  return valueOr(ref.watch(lockedAdultCategoryIds({ kind, playlistId })), null)?.has(categoryId) === true
})

/** What artwork and suggestions leave out: hidden and adult categories, whatever the lock. */
export const unsuitableCategoryIds = keyed(
  'unsuitableCategoryIds',
  (ref, key: CategoriesKey): Async<ReadonlySet<number>> => {
    const pattern = ref.watch(adultCategoryPattern(key.playlistId))
    const isLockOn = ref.watch(adultLockSetting)
    return mapData(ref.watch(categoriesByKind(key)), (categories) => excludedCategoryIds(pattern, categories, isLockOn))
  },
)
