import { useMemo } from 'react'
import { latestOf, valueOr } from '../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { FavoritesRailRow } from '../../../ui/controls/favorites_rail_row.tsx'
import { TileRail } from '../../../ui/lists/windowed_items.tsx'
import { browseCategories, openCategory } from '../application/browse_categories.ts'
import type { Shelf } from '../application/browse_section.ts'
import { openCategoryPage } from '../application/title_lists.ts'
import type { BrowseFocus } from './browse_focus.ts'
import { useBrowseTexts } from './browse_texts.ts'

/** The categories on a phone, in a row above the titles. */
export function CategoryChips({ shelf, focus }: { shelf: Shelf; focus: BrowseFocus }) {
  const c = useContainer()
  const { all } = useBrowseTexts(shelf.section)
  const categories = useWatch(browseCategories(shelf), latestOf)
  const openId = valueOr(useWatch(openCategory(shelf), latestOf), null)?.id ?? null
  const chips = useMemo(() => [{ id: null, name: all }, ...valueOr(categories, [])], [all, categories])
  return (
    <TileRail
      zoneId={focus.zone('categories')}
      memoryKey={focus.memoryKey('categories')}
      policy="selectedFirst"
      preferredKey={keyOf({ id: openId })}
      neighbours={{ resolve: (direction) => (direction === 'below' ? focus.entrance : undefined) }}
      ensureZone={(zoneId) => focus.ensure(zoneId)}
      items={chips}
      itemKey={keyOf}
      gap={8}
    >
      {({ id, name }, node) => (
        <FavoritesRailRow
          chip
          label={name}
          count=""
          selected={id === openId}
          node={node}
          onSelect={() => openCategoryPage(c, shelf, id)}
        />
      )}
    </TileRail>
  )
}

const keyOf = ({ id }: { id: number | null }) => (id === null ? 'all' : String(id))
