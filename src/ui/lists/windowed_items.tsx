import {
  memo,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type CSSProperties,
  type ReactNode,
} from 'react'
import { isTvLayout } from '../../core/device/layout.ts'
import { focusMemory } from '../focus/focus_memory.ts'
import type { FocusNode } from '../focus/focus_tree.ts'
import type { FocusZone, FocusZoneConfig } from '../focus/focus_zone.ts'
import { FocusZoneRegion, useFocusParent } from '../focus/react.tsx'
import { contentSidePadding } from '../layout/layout_metrics.tsx'
import { useLayout } from '../theme/screen.ts'
import { televisionCanvasScale } from '../theme/theme.ts'
import { rowAxis, tileAxis } from './item_axis.ts'
import { ItemWindow } from './item_window.ts'
import styles from './windowed_items.module.css'

/** The handle of `WindowedRows`: its `reveal` brings a row into view and builds it. */
export const useRowWindow = (): ItemWindow => useState(() => new ItemWindow(rowAxis))[0]
/** The handle of `TileRail`, for callers that need to know where its tiles stand. */
export const useTileWindow = (): ItemWindow => useState(() => new ItemWindow(tileAxis))[0]

/** The items' keys, as an array that stays the same as long as the keys do. No key may contain a comma. */
export function useWindowKeys<T>(items: readonly T[], itemKey: (item: T) => string): readonly string[] {
  const text = items.map(itemKey).join()
  return useMemo(() => (text ? text.split(',') : []), [text])
}

interface WindowedProps<T> {
  window: ItemWindow
  items: readonly T[]
  /** One key for each item. Must stay the same array as long as the keys are the same. */
  itemKeys: readonly string[]
  gap?: number
  /**
   * Lets a new item take the element of one that has gone, which costs the browser half as much as a new element. What
   * is drawn must keep no state of its own, such as typed text. It only takes effect on televisions: the elements then
   * stand in the page in another order than on the screen, and a phone's screen reader would read them in that order.
   */
  reuses?: boolean
  /** Draws one item. Must stay the same function as long as it draws the same. */
  children: (item: T, index: number) => ReactNode
}

/**
 * Rows of any heights, thousands if need be, in a page that scrolls, with other things above and below. Only the rows
 * in view exist, and the focused one.
 */
export const WindowedRows = <T,>(props: WindowedProps<T>) => <Items {...props} className={styles.rows} />

/**
 * Tiles side by side in a focus zone of their own, as a rule in a row of `WindowedRows`. Only the tiles in view exist,
 * and the focused one.
 */
export function TileRail<T>({
  window,
  items,
  itemKey,
  tileWidth,
  gap = 24,
  reuses,
  children,
  ...zoneConfig
}: Omit<FocusZoneConfig, 'itemKeys' | 'reveal' | 'axis' | 'columns'> & {
  window?: ItemWindow
  /** Brings the row that holds this rail into view. */
  reveal?: () => void
  items: readonly T[]
  /** Must be the same function in each render. */
  itemKey: (item: T) => string
  /** The width of each tile: by default that of its content. */
  tileWidth?: number
  gap?: number
  /** Lets a new tile take the element of one that has gone. The tiles must then keep no state of their own. */
  reuses?: boolean
  /** Draws one item with this node. */
  children: (item: T, node: FocusNode) => ReactNode
}) {
  const own = useTileWindow()
  const tiles = window ?? own
  const itemKeys = useMemo(() => items.map(itemKey), [items, itemKey])
  const reveal = (index: number) => {
    zoneConfig.reveal?.()
    tiles.reveal(index)
  }
  const { zoneId } = zoneConfig
  const lastZone = useRef(zoneId)
  useLayoutEffect(() => {
    if (lastZone.current !== zoneId) tiles.backToStart()
    lastZone.current = zoneId
    const { memoryKey, preferredKey } = zoneConfig
    const first = focusMemory.recall(memoryKey, itemKeys) ?? preferredKey
    if (typeof first === 'string') tiles.startAt(itemKeys.indexOf(first))
    // Scrolls only when the rail appears or is used for another zone, not when its items change.
    // oxlint-disable-next-line react-hooks/exhaustive-deps
  }, [tiles, zoneId])
  return (
    <FocusZoneRegion {...zoneConfig} itemKeys={itemKeys} axis="horizontal" reveal={reveal}>
      {(zone) => <Tiles {...{ window: tiles, zone, items, itemKeys, tileWidth, gap, reuses }}>{children}</Tiles>}
    </FocusZoneRegion>
  )
}

function Tiles<T>({
  zone,
  tileWidth,
  children,
  ...props
}: Omit<WindowedProps<T>, 'children'> & {
  zone: FocusZone
  tileWidth?: number
  children: (item: T, node: FocusNode) => ReactNode
}) {
  const side = useLayout(contentSidePadding)
  const room = useLayout((screen) => screen.width / televisionCanvasScale(screen))
  const { itemKeys } = props
  const drawTile = useCallback(
    (item: T, index: number) => children(item, zone.nodeFor(itemKeys[index]!)),
    [children, zone, itemKeys],
  )
  return (
    <div
      className={styles.rail}
      style={{ '--side': `${side}px`, '--tile': tileWidth === undefined ? 'auto' : `${tileWidth}px` } as CSSProperties}
    >
      <Items
        {...props}
        className={styles.tiles}
        expected={tileWidth === undefined ? undefined : { size: tileWidth, start: side, room }}
      >
        {drawTile}
      </Items>
    </div>
  )
}

function Items<T>({
  window,
  items,
  itemKeys,
  gap = 0,
  reuses: mayReuse = false,
  children,
  className,
  expected,
}: WindowedProps<T> & { className?: string; expected?: { size: number; start: number; room: number } }) {
  const reuses = useLayout(isTvLayout) && mayReuse
  const content = useRef<HTMLDivElement>(null)
  const parent = useFocusParent()
  const count = items.length
  const size = expected?.size
  const [asked, show] = useState(() => window.begin(count, expected && { ...expected, gap }))
  const shown = useMemo(() => (asked.at(-1)! < count ? asked : asked.filter((index) => index < count)), [asked, count])
  const places = usePlaces(itemKeys, shown, reuses)
  useLayoutEffect(() => {
    const found = places.map(({ index }, at) => ({ index, element: content.current!.children[at] as HTMLElement }))
    const elements = found.sort((a, b) => a.index - b.index).map(({ element }) => element)
    window.drawn({ content: content.current!, itemKeys, gap, size, parent, show }, shown, elements)
  }, [window, itemKeys, gap, size, parent, shown, places])
  useLayoutEffect(() => window.follow(content.current!), [window])
  return (
    <div ref={content} className={className} style={{ gap }}>
      {places.map(({ key, index }) => (
        <Item key={key} item={items[index]!} index={index} order={reuses ? index : undefined}>
          {children}
        </Item>
      ))}
    </div>
  )
}

interface Place {
  readonly key: string | number
  readonly index: number
}

/**
 * Decides in which element each item is drawn. With `reuses`, items that stay keep their elements, and new items take
 * those of items that have gone. The elements never move within the page, since the browser would lay out each moved
 * one again. The style `order` sorts them instead.
 */
function usePlaces(itemKeys: readonly string[], shown: readonly number[], reuses: boolean): readonly Place[] {
  const owners = useRef<readonly (string | undefined)[]>([])
  const places = useMemo((): readonly Place[] => {
    if (!reuses) return shown.map((index) => ({ key: itemKeys[index]!, index }))
    const coming = new Map(shown.map((index) => [itemKeys[index]!, index]))
    const kept: { key: number; index: number }[] = []
    const left: number[] = []
    const unused: number[] = []
    owners.current.forEach((owner, key) => {
      const index = owner === undefined ? undefined : coming.get(owner)
      if (index === undefined) return void (owner === undefined ? unused : left).push(key)
      coming.delete(owner!)
      kept.push({ key, index })
    })
    const free = [...left, ...unused]
    const taken = [...coming.values()].map((index, i) => ({
      key: free[i] ?? owners.current.length + i - free.length,
      index,
    }))
    return [...kept, ...taken].sort((a, b) => a.key - b.key)
  }, [itemKeys, shown, reuses])
  useLayoutEffect(() => {
    if (!reuses) return
    const next: (string | undefined)[] = []
    for (const { key, index } of places) next[Number(key)] = itemKeys[index]
    owners.current = Array.from(next)
  }, [places, itemKeys, reuses])
  return places
}

interface ItemProps<T> {
  item: T
  index: number
  order: number | undefined
  children: (item: T, index: number) => ReactNode
}

const Item = memo(<T,>({ item, index, order, children }: ItemProps<T>) => (
  <div style={order === undefined ? undefined : { order }}>{children(item, index)}</div>
)) as <T>(props: ItemProps<T>) => ReactNode
