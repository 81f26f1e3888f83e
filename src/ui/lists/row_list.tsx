import {
  memo,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
  type CSSProperties,
  type ReactNode,
} from 'react'
import { isTvLayout } from '../../core/device/layout.ts'
import type { FocusNode } from '../focus/focus_tree.ts'
import { entryKey, type FocusNeighbours, type FocusZone, type FocusZoneConfig } from '../focus/focus_zone.ts'
import { FocusZoneRegion, useFocusParent } from '../focus/react.tsx'
import { FailsAlone } from '../layout/fails_alone.tsx'
import { useLayout } from '../theme/screen.ts'
import { AcrossContext, RowsAcross, type AcrossSizes } from './rows_across.ts'
import { RowPool, type Slot, type SlotContent } from './row_pool.ts'
import { rowZones, type RowZoneConfig } from './row_zones.ts'
import styles from './row_list.module.css'

interface RowListLook<T> {
  rows: readonly T[]
  rowKey: (row: T) => string
  rowHeight: number
  className?: string
  style?: CSSProperties
  /** Free space above the first and below the last row. */
  paddingBlock?: number
  /** Free space below the last row, where something covers the list. */
  paddingEnd?: number
}

/**
 * A list of any length in a focus zone. It draws as many rows as fit, plus a few, in a fixed pool of slots: moving on
 * by one row renders one slot again. Rows have a fixed height, so nothing is ever measured while a key is held.
 */
export function RowList<T>({
  rows,
  rowKey,
  rowHeight,
  children,
  className,
  style,
  paddingBlock,
  paddingEnd,
  ...zoneConfig
}: Omit<FocusZoneConfig, 'itemKeys' | 'reveal' | 'axis' | 'columns'> &
  RowListLook<T> & {
    /**
     * Draws one row. Its outermost element fills the slot, and the slot has `data-focused`. As long as this is the same
     * function, a changed list only draws the rows that have changed.
     */
    children: (row: T, index: number, node: FocusNode) => ReactNode
  }) {
  const [pool] = useState(() => new RowPool<T>())
  const itemKeys = useItemKeys(rows, rowKey)
  const drawRow = useCallback(({ row, index, node }: SlotContent<T>) => children(row, index, node!), [children])
  return (
    <FocusZoneRegion
      {...zoneConfig}
      itemKeys={itemKeys}
      axis="vertical"
      reveal={(index) => pool.reveal(index)}
      className={className}
      style={style}
    >
      {(zone) => (
        <Viewport
          pool={pool}
          zone={zone}
          rows={rows}
          itemKeys={itemKeys}
          rowHeight={rowHeight}
          padding={paddingBlock}
          paddingEnd={paddingEnd}
          list={JSON.stringify(zoneConfig.memoryKey)}
          beginsAt={() => itemKeys.indexOf(entryKey({ ...zoneConfig, itemKeys }) ?? '')}
        >
          {drawRow}
        </Viewport>
      )}
    </FocusZoneRegion>
  )
}

/**
 * A long list whose rows can't have the focus themselves, but each hold a focus zone, as in a programme guide. Each row
 * hands the configuration that it gets to its zone, as a rule `PlacedTiles`. Up and Down lead from row to row.
 */
export function ZoneRowList<T>({
  name,
  neighbours,
  rows,
  rowKey,
  rowHeight,
  rowWidth,
  header,
  place,
  sizes,
  column,
  children,
  className,
  style,
  paddingBlock,
  paddingEnd,
}: RowListLook<T> & {
  /** The id of a row's zone is this name, a dot and the row's key. */
  name: string
  /**
   * Zones beyond the rows: `above` the first, `below` the last. Must stay the same object as long as nothing in it
   * changes.
   */
  neighbours?: FocusNeighbours
  /** The width of the rows. Rows wider than the list scroll sideways together. */
  rowWidth?: number
  /** Stays in view above the rows, in the room of `paddingBlock`, and is scrolled sideways with them. */
  header?: ReactNode
  /** The list's rows and sideways position, for screens that scroll the list themselves. */
  place?: { readonly pool: RowPool<T>; readonly across: RowsAcross }
  sizes?: AcrossSizes
  /**
   * Draws what stays in view at the start of a row. This column has zones of its own, in which Up and Down stay. As
   * long as this is the same function, only what has changed is drawn.
   */
  column?: (row: T, index: number, zone: RowZoneConfig) => ReactNode
  /** Draws one row. `zone` stays the same object as long as the rows do. */
  children: (row: T, index: number, zone: RowZoneConfig) => ReactNode
}) {
  const [{ pool, across }] = useState(() => place ?? { pool: new RowPool<T>(), across: new RowsAcross() })
  const itemKeys = useItemKeys(rows, rowKey)
  const hasColumn = column !== undefined
  const zonesOf = useMemo(() => {
    const reveal = (index: number) => pool.reveal(index)
    const zoneOf = rowZones({ name, rowKeys: itemKeys, reveal, neighbours })
    if (!hasColumn) return byIndex((index) => ({ zone: zoneOf(index), columnZone: zoneOf(index) }))
    const columnZoneOf = rowZones({ name: `${name}.column`, rowKeys: itemKeys, reveal, neighbours })
    return byIndex((index) => {
      const [zone, columnZone] = [zoneOf(index), columnZoneOf(index)]
      return { zone: beside(zone, 'start', columnZone), columnZone: beside(columnZone, 'end', zone) }
    })
  }, [name, itemKeys, pool, neighbours, hasColumn])
  const drawColumn = useMemo(
    () => column && (({ row, index }: SlotContent<T>) => column(row, index, zonesOf(index).columnZone)),
    [column, zonesOf],
  )
  return (
    <div className={className} style={style}>
      <AcrossContext value={across}>
        <Viewport
          pool={pool}
          across={across}
          sizes={sizes}
          header={header}
          rows={rows}
          itemKeys={itemKeys}
          rowHeight={rowHeight}
          rowWidth={rowWidth}
          padding={paddingBlock}
          paddingEnd={paddingEnd}
          column={drawColumn}
        >
          {({ row, index }) => children(row, index, zonesOf(index).zone)}
        </Viewport>
      </AcrossContext>
    </div>
  )
}

function byIndex<V>(make: (index: number) => V): (index: number) => V {
  const made: V[] = []
  return (index) => (made[index] ??= make(index))
}

const beside = (zone: RowZoneConfig, side: 'start' | 'end', { zoneId }: RowZoneConfig): RowZoneConfig => ({
  ...zone,
  neighbours: { ...zone.neighbours, [side]: zoneId },
})

/** The rows' keys. They stay the same array as long as the rows do, since zones compare arrays by identity first. */
function useItemKeys<T>(rows: readonly T[], rowKey: (row: T) => string): readonly string[] {
  const last = useRef<{ rows: readonly T[]; keys: readonly string[] }>({ rows: [], keys: [] })
  if (last.current.rows !== rows) last.current = { rows, keys: rows.map(rowKey) }
  return last.current.keys
}

const allInView: AcrossSizes = {}

function Viewport<T>({
  pool,
  zone = null,
  across,
  sizes = allInView,
  header,
  rows,
  itemKeys,
  rowHeight,
  rowWidth,
  padding = 0,
  paddingEnd = padding,
  list,
  beginsAt,
  column,
  children,
}: {
  pool: RowPool<T>
  /** The zone in which each row is an item. A `ZoneRowList` has none. */
  zone?: FocusZone | null
  across?: RowsAcross
  sizes?: AcrossSizes
  header?: ReactNode
  rows: readonly T[]
  itemKeys: readonly string[]
  rowHeight: number
  rowWidth?: number
  padding?: number
  paddingEnd?: number
  list?: string
  beginsAt?: () => number
  column?: (content: SlotContent<T>) => ReactNode
  children: (content: SlotContent<T>) => ReactNode
}) {
  const parent = useFocusParent()
  const viewport = useRef<HTMLDivElement>(null)
  // Phones draw more rows beyond the edges: within a frame, a finger flings a list further than a key steps.
  const isTelevision = useLayout(isTvLayout)
  const rowsBeyond = isTelevision ? 3 : 6
  // Whether the list always has a whole row at its top. Under a header, the first row would be cut in two otherwise.
  const isWholeAtTop = isTelevision || header !== undefined
  const slots = useSyncExternalStore(pool.listenSlots, () => pool.slots)
  useLayoutEffect(() => {
    const sizes = { rowHeight, padding, paddingEnd, rowsBeyond, isWholeAtTop }
    pool.configure({ viewport: viewport.current!, zone, parent, rows, itemKeys, ...sizes, list, beginsAt })
    // `beginsAt` is only called for a new list.
    // oxlint-disable-next-line react-hooks/exhaustive-deps
  }, [pool, zone, parent, rows, itemKeys, rowHeight, padding, paddingEnd, rowsBeyond, isWholeAtTop, list])
  const length = `${rows.length * rowHeight + padding + paddingEnd}px`
  useLayoutEffect(() => across?.configure(viewport.current!, sizes), [across, sizes])
  useLayoutEffect(() => {
    const element = viewport.current!
    const observer = new ResizeObserver(([entry]) => {
      pool.resize(entry!.contentRect.height)
      across?.resize(entry!.contentRect.width)
    })
    observer.observe(element)
    const onScroll = () => {
      pool.scrolled()
      across?.scrolled(element)
    }
    element.addEventListener('scroll', onScroll, { passive: true })
    return () => {
      observer.disconnect()
      element.removeEventListener('scroll', onScroll)
      pool.detach()
    }
  }, [pool, across])
  return (
    <div
      ref={viewport}
      className={styles.viewport}
      role="list"
      style={rowWidth === undefined ? undefined : ({ '--row': `${rowWidth}px`, overflowX: 'auto' } as CSSProperties)}
    >
      {header && <div className={styles.header}>{header}</div>}
      <div
        className={styles.length}
        style={{
          // Makes the content long enough that the list has a whole row at its top even when it is scrolled to its end.
          blockSize: isWholeAtTop ? `calc(100% + round(up, ${length} - 100% - 1px, ${rowHeight}px))` : length,
        }}
      >
        {column && (
          <div className={styles.column} style={{ inlineSize: sizes.columnWidth }}>
            {slots.map((slot) => (
              <SlotView key={slot.id} slot={slot} rows={rows} height={rowHeight} isInColumn>
                {column}
              </SlotView>
            ))}
          </div>
        )}
      </div>
      {slots.map((slot) => (
        <SlotView key={slot.id} slot={slot} rows={rows} height={rowHeight}>
          {children}
        </SlotView>
      ))}
    </div>
  )
}

interface SlotViewProps<T> {
  slot: Slot<T>
  rows: readonly T[]
  height: number
  isInColumn?: boolean
  children: (content: SlotContent<T>) => ReactNode
}

const SlotView = memo(<T,>({ slot, rows, height, isInColumn = false, children }: SlotViewProps<T>) => {
  const content = useSyncExternalStore(slot.listen, slot.getDrawn)
  const last = useRef<{ content: SlotContent<T>; children: unknown; row: ReactNode }>(undefined)
  // After the list has changed, this slot's row may no longer be in it. The slot then shows what it drew last until it
  // has its new row, within the same frame.
  const isOfList = content !== null && rows[content.index] === content.row
  if (isOfList && (last.current?.content !== content || last.current.children !== children))
    last.current = { content, children, row: <Row content={content}>{children}</Row> }
  return (
    <div
      ref={isInColumn ? slot.mountInColumn : slot.mount}
      className={styles.slot}
      style={{ height }}
      role={isInColumn ? undefined : 'listitem'}
    >
      {content && <FailsAlone what={content}>{last.current?.row}</FailsAlone>}
    </div>
  )
}) as <T>(props: SlotViewProps<T>) => ReactNode

const Row = <T,>({ content, children }: Pick<SlotViewProps<T>, 'children'> & { content: SlotContent<T> }) =>
  children(content)
