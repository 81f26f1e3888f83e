import { useEffect, useMemo, useRef } from 'react'
import { isTvLayout } from '../../../core/device/layout.ts'
import { latestOf, valueOr, type Async } from '../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import type { Category } from '../../../database/records.ts'
import { usePress } from '../../../ui/controls/pressable_surface.tsx'
import { runTextAtRest } from '../../../ui/controls/running_text.ts'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { useLayoutMetrics } from '../../../ui/layout/layout_metrics.tsx'
import { RowList } from '../../../ui/lists/row_list.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import { browseCategories, openCategory } from '../application/browse_categories.ts'
import type { Shelf } from '../application/browse_section.ts'
import { openCategoryPage, openPage } from '../application/title_lists.ts'
import type { BrowseFocus } from './browse_focus.ts'
import { useBrowseTexts } from './browse_texts.ts'
import styles from './category_column.module.css'

const settleMs = 250

/** The categories beside the titles. A category is opened once the focus rests on it. */
export function CategoryColumn({ shelf, focus }: { shelf: Shelf; focus: BrowseFocus }) {
  const c = useContainer()
  const rowHeight = useLayout(isTvLayout) ? 52 : 44
  const { pageInsetTop } = useLayoutMetrics()
  const categories = useWatch(browseCategories(shelf), latestOf)
  const isLoading = categories.status === 'loading'
  // Stays empty until all categories are there. Otherwise the focus would begin on "all", and stay there when the open
  // category comes.
  const rows = useMemo(() => (isLoading ? [] : [null, ...valueOr(categories, [])]), [isLoading, categories])
  const waiting = useRef<{ key: string; timer: ReturnType<typeof setTimeout> } | null>(null)
  const settle = (key: string | undefined = waiting.current?.key) => {
    clearTimeout(waiting.current?.timer)
    waiting.current = null
    if (key !== undefined) openCategoryPage(c, shelf, key === 'all' ? null : Number(key))
  }
  useEffect(() => () => clearTimeout(waiting.current?.timer), [])
  return (
    <RowList
      zoneId={focus.zone('categories')}
      memoryKey={focus.memoryKey('categories')}
      status={isLoading ? 'loading' : 'ready'}
      policy="selectedFirst"
      preferredKey={() => keyOf(valueOr(c.read(openCategory(shelf)), null))}
      neighbours={{
        passThrough: 'start',
        resolve: (direction) => (direction === 'end' ? focus.entrance : undefined),
      }}
      ensureZone={(zoneId) => focus.ensure(zoneId)}
      onFocus={runTextAtRest}
      onMoved={(key) => {
        clearTimeout(waiting.current?.timer)
        waiting.current = { key, timer: setTimeout(settle, settleMs) }
      }}
      onEdge={(direction) => {
        if (direction !== 'end') return false
        // Keeps the focus here until the focused category is open: the titles beside it are about to be replaced.
        const isSettled = !waiting.current && c.read(openPage(shelf)).status !== 'loading'
        settle()
        return !isSettled
      }}
      rows={rows}
      rowKey={keyOf}
      rowHeight={rowHeight}
      paddingBlock={pageInsetTop}
      className={styles.column}
    >
      {(category, _, node) => (
        <BrowseRailRow shelf={shelf} category={category} node={node} onSelect={() => settle(keyOf(category))} />
      )}
    </RowList>
  )
}

const keyOf = (category: Category | null) => (category ? String(category.id) : 'all')

function BrowseRailRow({
  shelf,
  category,
  node,
  onSelect,
}: {
  shelf: Shelf
  category: Category | null
  node: FocusNode
  onSelect: () => void
}) {
  const text = useBrowseTexts(shelf.section)
  const openId = useWatch(openCategory(shelf), idOf)
  const isOpen = openId === (category?.id ?? null)
  return (
    <div
      className={styles.row}
      role="button"
      aria-pressed={isOpen}
      data-selected={isOpen || undefined}
      {...usePress({ node, onSelect })}
    >
      <span className={styles.label} dir="auto">
        {category ? category.name : text.all}
      </span>
    </div>
  )
}

const idOf = (open: Async<Category | null>) => valueOr(open, null)?.id ?? null
