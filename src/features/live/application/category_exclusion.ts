import { mapData, type Async } from '../../../core/state/async.ts'
import { keyed } from '../../../core/state/container.ts'
import { adultLockSetting } from '../../../core/settings/app_settings.ts'
import { adultCategoryIds, excludedCategoryIds, hiddenOrAdultCategoryIds } from '../../../database/category_filters.ts'
import type { CategoryKind } from '../../../database/records.ts'
import { adultCategoryPattern, adultContentUnlocked } from '../../parental/application/adult_content.ts'
import { categoriesByKind } from '../../playlists/application/playlist_state.ts'

interface CategoriesKey {
  kind: CategoryKind
  playlistId: number
}

/** The categories that lists leave out: hidden ones, and adult ones while these are locked. */
export const lockedCategoryIds = keyed('lockedCategoryIds', (ref, key: CategoriesKey): Async<ReadonlySet<number>> => {
  const pattern = ref.watch(adultCategoryPattern)
  const isLockOn = ref.watch(adultLockSetting)
  const isUnlocked = ref.watch(adultContentUnlocked)
  return mapData(ref.watch(categoriesByKind(key)), (categories) =>
    hiddenOrAdultCategoryIds(pattern, categories, isLockOn, isUnlocked),
  )
})

/** The adult ones alone, while they are locked: what stays out where hidden categories are shown again. */
export const lockedAdultCategoryIds = keyed(
  'lockedAdultCategoryIds',
  (ref, key: CategoriesKey): Async<ReadonlySet<number>> => {
    const pattern = ref.watch(adultCategoryPattern)
    const isLockOn = ref.watch(adultLockSetting)
    const isUnlocked = ref.watch(adultContentUnlocked)
    return mapData(ref.watch(categoriesByKind(key)), (categories) =>
      adultCategoryIds(pattern, categories, isLockOn, isUnlocked),
    )
  },
)

/** What artwork and suggestions leave out: hidden and adult categories, whatever the lock. */
export const unsuitableCategoryIds = keyed(
  'unsuitableCategoryIds',
  (ref, key: CategoriesKey): Async<ReadonlySet<number>> => {
    const pattern = ref.watch(adultCategoryPattern)
    return mapData(ref.watch(categoriesByKind(key)), (categories) => excludedCategoryIds(pattern, categories))
  },
)
