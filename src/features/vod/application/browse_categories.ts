import { AppLogger } from '../../../core/log/logger.ts'
import { setting, writeSettingWithReadBack } from '../../../core/settings/setting.ts'
import { allData, mapData, withLast, type Async } from '../../../core/state/async.ts'
import { byKey, keyed, type Container, type Ref } from '../../../core/state/container.ts'
import type { Category } from '../../../database/records.ts'
import { lockedCategoryIds } from '../../library/application/category_exclusion.ts'
import { withNames } from '../../library/application/category_names.ts'
import { categoriesByKind } from '../../library/application/playlist_state.ts'
import { browseRules, type Shelf } from './browse_section.ts'

/** The categories that may be opened: neither hidden nor locked ones. */
export const browseCategories = keyed(
  'browseCategories',
  (ref: Ref<Async<Category[]>>, { section, playlistId }: Shelf): Async<Category[]> => {
    const key = { kind: browseRules[section].categoryKind, playlistId }
    const known = allData([ref.watch(categoriesByKind(key)), ref.watch(lockedCategoryIds(key))])
    if (known.status !== 'data') return withLast(known, ref.current())
    return mapData(known, ([categories, locked]) =>
      withNames(
        ref,
        categories.filter(({ id }) => !locked.has(id)),
      ),
    )
  },
  { keepMs: Infinity },
)

/** The id of the category that was opened last, or null for all titles. Each playlist remembers its own. */
const lastCategoryId = byKey(({ section, playlistId }: Shelf) =>
  setting<number, number | null>(
    `browse_last_category_v1:${section}:${playlistId}`,
    'number',
    (stored) => stored ?? null,
  ),
)

/** The category that the section shows. Null for all titles, and while the last category is hidden or locked. */
export const openCategory = keyed('openCategory', (ref, shelf: Shelf): Async<Category | null> => {
  const wanted = ref.watch(lastCategoryId(shelf))
  return mapData(ref.watch(browseCategories(shelf)), (list) => list.find(({ id }) => id === wanted) ?? null)
})

export function selectCategory(c: Container, shelf: Shelf, categoryId: number | null) {
  if (categoryId === c.read(lastCategoryId(shelf))) return
  writeSettingWithReadBack(c, lastCategoryId(shelf), categoryId).catch((error: unknown) =>
    AppLogger.warn('VOD: the open category was not stored', error),
  )
}
