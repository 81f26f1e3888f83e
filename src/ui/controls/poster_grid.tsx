import { useCallback, useMemo, type CSSProperties, type ReactNode } from 'react'
import { isTvLayout, type LayoutScreen } from '../../core/device/layout.ts'
import type { FocusNode } from '../focus/focus_tree.ts'
import type { FocusZone, FocusZoneConfig } from '../focus/focus_zone.ts'
import { FocusZoneRegion } from '../focus/react.tsx'
import { compactGridColumns, contentSidePadding } from '../layout/layout_metrics.tsx'
import type { ItemWindow } from '../lists/item_window.ts'
import { useRowWindow, WindowedRows } from '../lists/windowed_items.tsx'
import { useLayout } from '../theme/screen.ts'
import styles from './poster_grid.module.css'

/** A grid of posters, thousands if need be. It scrolls with the page, and may stand below other things. */
export function PosterGrid<T>({
  items,
  itemKey,
  columnsOf = compactGridColumns,
  children,
  ...zoneConfig
}: Omit<FocusZoneConfig, 'itemKeys' | 'reveal' | 'axis' | 'columns'> & {
  items: readonly T[]
  /** Must be the same function in each render. */
  itemKey: (item: T) => string
  columnsOf?: (screen: LayoutScreen) => number
  /** Draws one item, as a rule a `PosterTile` with this node. */
  children: (item: T, node: FocusNode) => ReactNode
}) {
  const columns = useLayout(columnsOf)
  const television = useLayout(isTvLayout)
  const rows = useRowWindow()
  const itemKeys = useMemo(() => items.map(itemKey), [items, itemKey])
  return (
    <FocusZoneRegion
      {...zoneConfig}
      itemKeys={itemKeys}
      axis="vertical"
      columns={columns}
      reveal={(index) => rows.reveal(Math.floor(index / columns))}
    >
      {(zone) => (
        <Rows window={rows} zone={zone} items={items} itemKeys={itemKeys} columns={columns} gap={television ? 32 : 12}>
          {children}
        </Rows>
      )}
    </FocusZoneRegion>
  )
}

function Rows<T>({
  window,
  zone,
  items,
  itemKeys,
  columns,
  gap,
  children,
}: {
  window: ItemWindow
  zone: FocusZone
  items: readonly T[]
  itemKeys: readonly string[]
  columns: number
  gap: number
  children: (item: T, node: FocusNode) => ReactNode
}) {
  const side = useLayout(contentSidePadding)
  const count = Math.ceil(items.length / columns)
  const rowKeys = useMemo(() => Array.from({ length: count }, (_, row) => String(row)), [count])
  const drawRow = useCallback(
    (_: string, row: number) => (
      <div className={styles.row}>
        {items.slice(row * columns, (row + 1) * columns).map((item, column) => {
          const key = itemKeys[row * columns + column]!
          return <div key={key}>{children(item, zone.nodeFor(key))}</div>
        })}
      </div>
    ),
    [items, itemKeys, columns, children, zone],
  )
  return (
    <div style={{ '--side': `${side}px`, '--gap': `${gap}px`, '--columns': columns } as CSSProperties}>
      <WindowedRows window={window} items={rowKeys} itemKeys={rowKeys} gap={gap}>
        {drawRow}
      </WindowedRows>
    </div>
  )
}
