import { useCallback, useLayoutEffect } from 'react'
import { isNarrowLayout } from '../../../core/device/layout.ts'
import { latestOf, valueOr } from '../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import type { Category } from '../../../database/records.ts'
import type { ListedTitle } from '../../../database/title_dao.ts'
import { PosterGrid } from '../../../ui/controls/poster_grid.tsx'
import { SectionHeader } from '../../../ui/controls/section_header.tsx'
import { compactGridColumns } from '../../../ui/layout/layout_metrics.tsx'
import { useRowWindow, WindowedRows } from '../../../ui/lists/windowed_items.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import type { Shelf } from '../application/browse_section.ts'
import type { ContinueEntry } from '../application/continue_watching.ts'
import { pageOf, showMoreTitles, titleCounts } from '../application/title_lists.ts'
import { ContinueRail, entryKey } from '../shared/continue_rail.tsx'
import { titleKey, useDrawTitle } from '../shared/title_rail.tsx'
import type { BrowseFocus } from './browse_focus.ts'
import { useBrowseTexts } from './browse_texts.ts'
import styles from './category_titles.module.css'

/** All titles of one category, below the rail of begun ones. */
export function CategoryTitles({
  category,
  titles,
  shelf,
  entries,
  focus,
}: {
  category: Category
  titles: readonly ListedTitle[]
  shelf: Shelf
  entries: readonly ContinueEntry[]
  focus: BrowseFocus
}) {
  const c = useContainer()
  const { section } = shelf
  const text = useBrowseTexts(section)
  const columns = useLayout(compactGridColumns)
  const categories = focus.zone('categories')
  const outside = useLayout(isNarrowLayout) ? { above: categories } : { start: categories }
  const count = valueOr(useWatch(titleCounts(shelf), latestOf), null)?.get(category.id)
  const top = useRowWindow()
  const begun = entries.length > 0 ? focus.zone('row.continue') : undefined
  const grid = titles.length > 0 ? focus.zone('grid') : undefined
  useLayoutEffect(() => {
    const reveal = (index: number) => {
      if (index === 0 && begun) top.reveal(0)
    }
    focus.showContent({ ids: [begun, grid].filter((id) => id !== undefined), reveal, startAt: reveal })
  }, [focus, top, begun, grid])
  const showMore = useCallback(() => {
    showMoreTitles(c, pageOf(shelf, category.id))
  }, [c, shelf, category.id])
  const drawTitle = useDrawTitle(section, titles, 4 * columns, showMore)
  return (
    <>
      <WindowedRows window={top} items={begun ? [entries] : []} itemKeys={begun ? ['continue'] : []}>
        {(shown) => (
          <div className={styles.begun}>
            <ContinueRail
              {...focus.titleZone('row.continue', shown, entryKey)}
              zoneId={focus.zone('row.continue')}
              neighbours={{ ...outside, below: grid }}
              reveal={() => top.reveal(0)}
              section={section}
              entries={shown}
            />
          </div>
        )}
      </WindowedRows>
      <SectionHeader title={category.name} count={text.count(count ?? titles.length)} />
      {grid ? (
        <PosterGrid
          {...focus.titleZone('grid', titles, titleKey, String(category.id))}
          zoneId={grid}
          neighbours={{ ...outside, ...(begun && { above: begun }) }}
          items={titles}
          itemKey={titleKey}
        >
          {drawTitle}
        </PosterGrid>
      ) : (
        <p className={styles.none}>{text.nothingHere}</p>
      )}
    </>
  )
}
