import {
  memo,
  startTransition,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type CSSProperties,
  type ReactNode,
} from 'react'
import { flushSync } from 'react-dom'
import { isTvLayout } from '../../core/device/layout.ts'
import type { FocusNode } from '../focus/focus_tree.ts'
import type { FocusZone, FocusZoneConfig } from '../focus/focus_zone.ts'
import { FocusZoneRegion } from '../focus/react.tsx'
import { compactGridColumns, contentSidePadding } from '../layout/layout_metrics.tsx'
import { reducedMotion, standardMotion } from '../motion/motion.ts'
import { useLayout } from '../theme/screen.ts'
import styles from './poster_grid.module.css'

/**
 * Posters in rows, thousands if need be: only the rows in view exist, and the one with the focus. It is as high as all
 * of them together and stands in whatever scrolls the page, below other things if the page has some.
 */
export function PosterGrid<T>({
  items,
  itemKey,
  children,
  columns,
  gap,
  ...zoneConfig
}: Omit<FocusZoneConfig, 'itemKeys' | 'reveal' | 'axis' | 'columns'> & {
  items: readonly T[]
  /** The same function at each render. */
  itemKey: (item: T) => string
  /** Draws one item, as a rule a `PosterTile` with this node. */
  children: (item: T, node: FocusNode) => ReactNode
  columns?: number
  gap?: number
}) {
  const usualColumns = useLayout(compactGridColumns)
  const television = useLayout(isTvLayout)
  const [rows] = useState(() => new RowWindow())
  const itemKeys = useMemo(() => items.map(itemKey), [items, itemKey])
  const inRow = columns ?? usualColumns
  return (
    <FocusZoneRegion
      {...zoneConfig}
      itemKeys={itemKeys}
      axis="vertical"
      columns={inRow}
      reveal={(index) => rows.reveal(Math.floor(index / inRow))}
    >
      {(zone) => (
        <Rows
          rows={rows}
          zone={zone}
          items={items}
          itemKeys={itemKeys}
          columns={inRow}
          gap={gap ?? (television ? 32 : 12)}
        >
          {children}
        </Rows>
      )}
    </FocusZoneRegion>
  )
}

interface RowsProps<T> {
  zone: FocusZone
  items: readonly T[]
  itemKeys: readonly string[]
  columns: number
  children: (item: T, node: FocusNode) => ReactNode
}

function Rows<T>({ rows, gap, ...props }: RowsProps<T> & { rows: RowWindow; gap: number }) {
  const { zone, items, columns } = props
  const side = useLayout(contentSidePadding)
  const grid = useRef<HTMLDivElement>(null)
  const [{ shown, rowHeight }, show] = useState<ShownRows>({ shown: [0], rowHeight: 0 })
  const count = Math.ceil(items.length / columns)
  useLayoutEffect(() => {
    rows.drawn = shown
  }, [rows, shown])
  useLayoutEffect(() => {
    rows.configure({ grid: grid.current!, zone, columns, count, gap, show })
  }, [rows, zone, columns, count, gap])
  useLayoutEffect(() => rows.follow(grid.current!), [rows])
  return (
    <div
      ref={grid}
      className={styles.grid}
      style={
        {
          '--side': `${side}px`,
          '--gap': `${gap}px`,
          '--columns': columns,
          blockSize: Math.max(0, count * (rowHeight + gap) - gap),
        } as CSSProperties
      }
    >
      {shown.map((row) => row < count && <Row key={row} {...props} row={row} top={row * (rowHeight + gap)} />)}
    </div>
  )
}

const Row = memo(function Row<T>({
  row,
  top,
  zone,
  items,
  itemKeys,
  columns,
  children,
}: RowsProps<T> & { row: number; top: number }) {
  const first = row * columns
  return (
    <div className={styles.row} style={{ transform: `translateY(${top}px)` }}>
      {items.slice(first, first + columns).map((item, column) => {
        const key = itemKeys[first + column]!
        return <div key={key}>{children(item, zone.nodeFor(key))}</div>
      })}
    </div>
  )
}) as <T>(props: RowsProps<T> & { row: number; top: number }) => ReactNode

interface ShownRows {
  readonly shown: readonly number[]
  /** All are as high as the first one turned out to be. */
  readonly rowHeight: number
}

interface WindowConfig {
  readonly grid: HTMLElement
  readonly zone: FocusZone
  readonly columns: number
  readonly count: number
  readonly gap: number
  readonly show: (rows: ShownRows) => void
}

type Draw = (show: () => void) => void
/** React draws within this frame whatever a layout effect changes, and refuses to be told. */
const drawnByEffect: Draw = (show) => show()

/** Which rows exist. It keeps all measures, so that a key asks the page for none. */
class RowWindow {
  /** What React has brought to the page; `#asked` may be ahead of it. */
  drawn: readonly number[] = []
  #asked: ShownRows = { shown: [0], rowHeight: 0 }
  #config: WindowConfig | null = null
  #scroller: HTMLElement | null = null
  #scrollTop = 0
  #height = 0
  /** Where the grid begins on the scrolled page. */
  #gridTop = 0
  #gliding: Animation | null = null
  #glidesFrom = 0

  configure(config: WindowConfig) {
    this.#config = config
    this.#measure(drawnByEffect)
  }

  follow(grid: HTMLElement) {
    const scroller = scrollerAround(grid)
    this.#scroller = scroller
    const onScroll = () => {
      this.#scrollTop = scroller.scrollTop
      this.#update()
    }
    // Also of what stands above the grid and may push it down.
    const sizes = new ResizeObserver(() => this.#measure())
    for (const element of [scroller, grid, ...scroller.children]) sizes.observe(element)
    scroller.addEventListener('scroll', onScroll, { passive: true })
    this.#measure(drawnByEffect)
    return () => {
      sizes.disconnect()
      scroller.removeEventListener('scroll', onScroll)
    }
  }

  /** Scrolls the row to a third of the height, and builds it: each step moves the page by one row. */
  reveal(row: number) {
    const scroller = this.#scroller
    if (!scroller || !this.#config) return
    const before = this.#scrollTop
    const wanted = Math.max(0, this.#gridTop + row * this.#pitch - this.#height / 3)
    if (Math.abs(wanted - before) >= 1) {
      scroller.scrollTop = wanted
      this.#scrollTop = scroller.scrollTop
      this.#glide(this.#scrollTop - before)
    }
    if (!this.drawn.includes(row)) flushSync(() => this.#show([...new Set([...this.#asked.shown, row])]))
  }

  /** The page has jumped already. What stands on it follows softly, also while a key is held. */
  #glide(distance: number) {
    if (distance === 0 || 'lowTier' in document.documentElement.dataset || reducedMotion()) return
    const left = this.#gliding ? 1 - (this.#gliding.effect!.getComputedTiming().progress ?? 1) : 0
    const from = Math.max(-this.#pitch, Math.min(this.#pitch, distance + this.#glidesFrom * left))
    this.#glidesFrom = from
    for (const part of this.#scroller!.children)
      this.#gliding = part.animate(
        { transform: [`translateY(${from}px)`, 'none'] },
        { duration: 220, easing: standardMotion.emphasisedCurve },
      )
  }

  get #pitch() {
    return this.#asked.rowHeight + this.#config!.gap
  }

  #measure(draw: Draw = flushSync) {
    const scroller = this.#scroller
    // A hidden page has no measures.
    if (!scroller || !this.#config || scroller.offsetHeight === 0) return
    const { grid } = this.#config
    this.#scrollTop = scroller.scrollTop
    this.#height = scroller.clientHeight
    this.#gridTop = topOf(grid) - topOf(scroller)
    this.#update((grid.firstElementChild as HTMLElement | null)?.offsetHeight, draw)
  }

  #update(rowHeight = this.#asked.rowHeight, draw: Draw = flushSync) {
    const { zone, columns, count, gap } = this.#config!
    const top = (this.#scrollTop - this.#gridTop) / (rowHeight + gap)
    const bottom = top + this.#height / (rowHeight + gap)
    const inView = rowsBetween(Math.floor(top), Math.floor(bottom), count)
    const shown = rowsBetween(Math.floor(top) - 1, Math.floor(bottom) + 1, count)
    // Its focus node needs an element, however far a finger scrolls.
    const focused = zone.currentKey === null ? -1 : Math.floor(zone.indexOfKey(zone.currentKey) / columns)
    if (focused >= 0 && !shown.includes(focused)) shown.push(focused)
    // One row at least, as the measure of the others.
    if (shown.length === 0) shown.push(0)
    // Rows in view are drawn within this frame, those beyond whenever there is time.
    if (inView.every((row) => this.drawn.includes(row))) startTransition(() => this.#show(shown, rowHeight))
    else draw(() => this.#show(shown, rowHeight))
  }

  #show(shown: readonly number[], rowHeight = this.#asked.rowHeight) {
    const before = this.#asked
    const isSame = shown.length === before.shown.length && shown.every((row, i) => row === before.shown[i])
    // What is still to be drawn may be wanted sooner now.
    if (isSame && rowHeight === before.rowHeight && this.drawn === before.shown) return
    this.#asked = { shown, rowHeight }
    this.#config!.show(this.#asked)
  }
}

function rowsBetween(first: number, last: number, count: number): number[] {
  const from = Math.max(0, first)
  return Array.from({ length: Math.max(0, Math.min(last, count - 1) - from + 1) }, (_, i) => from + i)
}

/** On the page as it is laid out, without what scrolling and animations make of it. */
function topOf(element: HTMLElement): number {
  let top = 0
  for (let one: Element | null = element; one instanceof HTMLElement; one = one.offsetParent) top += one.offsetTop
  return top
}

function scrollerAround(element: HTMLElement): HTMLElement {
  let outer = element.parentElement
  while (outer && !/auto|scroll/.test(getComputedStyle(outer).overflowY)) outer = outer.parentElement
  return outer ?? document.documentElement
}
