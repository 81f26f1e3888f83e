import { useLayoutEffect, useRef, useState, useSyncExternalStore, type CSSProperties, type ReactNode } from 'react'
import { flushSync } from 'react-dom'
import type { FocusNode } from '../focus/focus_tree.ts'
import type { FocusZone, FocusZoneConfig } from '../focus/focus_zone.ts'
import { FocusZoneRegion, useFocusParent } from '../focus/react.tsx'
import { afterNextFrame } from '../motion/frames.ts'
import styles from './row_list.module.css'

/**
 * A list of any length in a focus zone. It draws as many rows as fit, plus a few, in a fixed pool of slots: moving on by
 * one row renders one slot again. Rows have a fixed height, so nothing is ever measured while a key is held.
 */
export function RowList<T>({
  rows,
  rowKey,
  rowHeight,
  children,
  className,
  style,
  paddingBlock = 0,
  paddingEnd = paddingBlock,
  ...zoneConfig
}: Omit<FocusZoneConfig, 'itemKeys' | 'reveal' | 'axis' | 'columns'> & {
  rows: readonly T[]
  rowKey: (row: T) => string
  rowHeight: number
  /** Draws one row. Its outermost element fills the slot; the slot carries `data-focused`. */
  children: (row: T, index: number, node: FocusNode) => ReactNode
  className?: string
  style?: CSSProperties
  /** Free space above the first and below the last row. */
  paddingBlock?: number
  /** Below the last row, where something lies over the list. */
  paddingEnd?: number
}) {
  const [pool] = useState(() => new RowPool<T>())
  const itemKeys = useItemKeys(rows, rowKey)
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
        >
          {children}
        </Viewport>
      )}
    </FocusZoneRegion>
  )
}

/** The keys stay the same list as long as the rows do: zones compare lists by identity first. */
function useItemKeys<T>(rows: readonly T[], rowKey: (row: T) => string): readonly string[] {
  const last = useRef<{ rows: readonly T[]; keys: readonly string[] }>({ rows: [], keys: [] })
  if (last.current.rows !== rows) last.current = { rows, keys: rows.map(rowKey) }
  return last.current.keys
}

function Viewport<T>({
  pool,
  zone,
  rows,
  itemKeys,
  rowHeight,
  padding,
  paddingEnd,
  children,
}: {
  pool: RowPool<T>
  zone: FocusZone
  rows: readonly T[]
  itemKeys: readonly string[]
  rowHeight: number
  padding: number
  paddingEnd: number
  children: (row: T, index: number, node: FocusNode) => ReactNode
}) {
  const parent = useFocusParent()
  const viewport = useRef<HTMLDivElement>(null)
  const slots = useSyncExternalStore(pool.listenSlots, () => pool.slots)
  useLayoutEffect(() => {
    pool.configure({ viewport: viewport.current!, zone, parent, rows, itemKeys, rowHeight, padding, paddingEnd })
  }, [pool, zone, parent, rows, itemKeys, rowHeight, padding, paddingEnd])
  useLayoutEffect(() => {
    const element = viewport.current!
    const observer = new ResizeObserver(([entry]) => pool.resize(entry!.contentRect.height))
    observer.observe(element)
    const onScroll = () => pool.scrolled()
    element.addEventListener('scroll', onScroll, { passive: true })
    return () => {
      observer.disconnect()
      element.removeEventListener('scroll', onScroll)
      pool.detach()
    }
  }, [pool])
  return (
    <div ref={viewport} className={styles.viewport} role="list">
      <div style={{ height: rows.length * rowHeight + padding + paddingEnd }} />
      {slots.map((slot) => (
        <SlotView key={slot.place} slot={slot} height={rowHeight} count={rows.length}>
          {children}
        </SlotView>
      ))}
    </div>
  )
}

function SlotView<T>({
  slot,
  height,
  count,
  children,
}: {
  slot: Slot<T>
  height: number
  count: number
  children: (row: T, index: number, node: FocusNode) => ReactNode
}) {
  const content = useSyncExternalStore(slot.listen, () => slot.content)
  return (
    <div
      ref={slot.mount}
      className={styles.slot}
      style={{ height }}
      role="listitem"
      aria-posinset={content ? content.index + 1 : undefined}
      aria-setsize={count}
    >
      {content && children(content.row, content.index, content.node)}
    </div>
  )
}

interface SlotContent<T> {
  readonly row: T
  readonly index: number
  readonly key: string
  readonly node: FocusNode
}

class Slot<T> {
  readonly place: number
  content: SlotContent<T> | null = null
  element: HTMLElement | null = null
  readonly #listeners = new Set<() => void>()
  readonly #mounted: (slot: Slot<T>) => void

  constructor(place: number, mounted: (slot: Slot<T>) => void) {
    this.place = place
    this.#mounted = mounted
  }

  readonly mount = (element: HTMLElement | null) => {
    this.element = element
    if (element) this.#mounted(this)
  }

  readonly listen = (changed: () => void) => {
    this.#listeners.add(changed)
    return () => this.#listeners.delete(changed)
  }

  tell() {
    for (const listener of this.#listeners) listener()
  }
}

interface PoolConfig<T> {
  readonly viewport: HTMLElement
  readonly zone: FocusZone
  readonly parent: FocusNode | null
  readonly rows: readonly T[]
  readonly itemKeys: readonly string[]
  readonly rowHeight: number
  readonly padding: number
  readonly paddingEnd: number
}

const rowsBeyond = 3

/** Which row stands in which slot: row r always in slot r modulo their number, so scrolling moves no others. */
class RowPool<T> {
  slots: readonly Slot<T>[] = []
  #config: PoolConfig<T> | null = null
  #height = 0
  #scrollTop = 0
  /** Of what is still to be drawn. */
  #callOff: (() => void) | null = null
  readonly #slotListeners = new Set<() => void>()

  readonly listenSlots = (changed: () => void) => {
    this.#slotListeners.add(changed)
    return () => this.#slotListeners.delete(changed)
  }

  configure(config: PoolConfig<T>) {
    const first = this.#config === null
    this.#config = config
    if (first) this.#height = config.viewport.clientHeight
    this.#scrollTop = config.viewport.scrollTop
    this.#fill()
  }

  resize(height: number) {
    if (height === this.#height) return
    this.#height = height
    this.#fill()
  }

  scrolled() {
    const { scrollTop } = this.#config!.viewport
    // Where `reveal` has brought it, but for what Chromium rounds on scaled screens.
    if (Math.abs(scrollTop - this.#scrollTop) < 1) return
    this.#scrollTop = scrollTop
    // Drawn within this frame, or a fast finger would see empty rows.
    flushSync(() => this.#assign())
  }

  /** Brings the row into view and builds it, without asking the page for any measure. */
  reveal(index: number) {
    const config = this.#config
    if (!config) return
    const { rowHeight, padding, paddingEnd, rows, viewport } = config
    const top = padding + index * rowHeight
    let target = this.#scrollTop
    if (top - padding < target) target = top - padding
    else if (top + rowHeight + paddingEnd > target + this.#height) target = top + rowHeight + paddingEnd - this.#height
    target = Math.max(0, Math.min(target, rows.length * rowHeight + padding + paddingEnd - this.#height))
    if (target === this.#scrollTop) return
    this.#scrollTop = target
    viewport.scrollTop = target
    const shown = this.slots.length - 2 * rowsBeyond
    const first = Math.max(0, Math.floor((target - padding) / rowHeight))
    const isDrawn = (index: number) => this.slots[index % this.slots.length]?.content?.index === index
    // What is still out of sight needn't hold up the frame that the user waits for.
    if (isDrawn(first) && isDrawn(Math.min(first + shown, rows.length) - 1)) this.#assignLater()
    else this.#assign()
  }

  #assignLater() {
    this.#callOff ??= afterNextFrame(() => {
      this.#callOff = null
      this.#assign()
    })
  }

  detach() {
    this.#callOff?.()
    this.#callOff = null
    for (const slot of this.slots) slot.content?.node.detach()
  }

  /** As many slots as the height asks for. */
  #fill() {
    const { rowHeight } = this.#config!
    const wanted = Math.ceil(this.#height / rowHeight) + 1 + 2 * rowsBeyond
    if (wanted !== this.slots.length) {
      for (const slot of this.slots) slot.content?.node.detach()
      this.slots = Array.from({ length: wanted }, (_, place) => new Slot<T>(place, (slot) => this.#place(slot)))
      for (const listener of this.#slotListeners) listener()
    }
    this.#assign()
  }

  #assign() {
    const { rows, itemKeys, rowHeight, padding, zone } = this.#config!
    const count = this.slots.length
    const first = Math.max(
      0,
      Math.min(Math.floor((this.#scrollTop - padding) / rowHeight) - rowsBeyond, rows.length - count),
    )
    const changed: Slot<T>[] = []
    for (let index = first; index < first + count; index++) {
      const slot = this.slots[index % count]!
      const row = rows[index]
      const old = slot.content
      if (row === undefined) {
        if (!old) continue
        old.node.detach()
        slot.content = null
      } else {
        const key = itemKeys[index]!
        const node = zone.nodeFor(key)
        if (old?.row === row && old.index === index && old.node === node) continue
        if (old && old.node !== node) {
          // Only scrolled away, or gone from its place?
          if (itemKeys[old.index] === old.key) old.node.park()
          else old.node.detach()
        }
        slot.content = { row, index, key, node }
      }
      changed.push(slot)
    }
    // First all old rows leave, then the new ones come: a row may only have changed its slot.
    for (const slot of changed) this.#place(slot)
    for (const slot of changed) slot.tell()
  }

  #place(slot: Slot<T>) {
    const { element, content } = slot
    if (!element) return
    element.style.visibility = content ? '' : 'hidden'
    if (!content) return
    const { padding, rowHeight, parent } = this.#config!
    element.style.transform = `translateY(${padding + content.index * rowHeight}px)`
    content.node.attach(element, parent)
  }
}
