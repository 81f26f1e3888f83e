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
/** The handle of `TileRail`, for those who need to know where its tiles stand. */
export const useTileWindow = (): ItemWindow => useState(() => new ItemWindow(tileAxis))[0]

/** The items' keys, none of which holds a comma: the same list as long as they are the same. */
export function useWindowKeys<T>(items: readonly T[], itemKey: (item: T) => string): readonly string[] {
  const text = items.map(itemKey).join()
  return useMemo(() => (text ? text.split(',') : []), [text])
}

interface WindowedProps<T> {
  window: ItemWindow
  items: readonly T[]
  /** One for each item, and the same list as long as they are the same. */
  itemKeys: readonly string[]
  gap?: number
  /** Must stay one function as long as it draws the same. */
  children: (item: T, index: number) => ReactNode
}

/**
 * Rows of any heights, thousands if need be, in a page that scrolls, with other things above and below. Only the rows in
 * view exist, and the one with the focus.
 */
export const WindowedRows = <T,>(props: WindowedProps<T>) => <Items {...props} className={styles.rows} />

/**
 * Tiles side by side in a focus zone of their own, as a rule in a row of `WindowedRows`. Only those in view exist, and the
 * one with the focus.
 */
export function TileRail<T>({
  window,
  items,
  itemKey,
  tileWidth,
  gap = 24,
  children,
  ...zoneConfig
}: Omit<FocusZoneConfig, 'itemKeys' | 'reveal' | 'axis' | 'columns'> & {
  window?: ItemWindow
  /** Brings the row in which it stands into view. */
  reveal?: () => void
  items: readonly T[]
  /** Must be one function for all renders. */
  itemKey: (item: T) => string
  /** By default each is as wide as what it shows. */
  tileWidth?: number
  gap?: number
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
  useLayoutEffect(() => {
    const { memoryKey, preferredKey } = zoneConfig
    const first = focusMemory.recall(memoryKey, itemKeys) ?? preferredKey
    if (typeof first === 'string') tiles.startAt(itemKeys.indexOf(first))
    // Only as it comes.
    // oxlint-disable-next-line react-hooks/exhaustive-deps
  }, [tiles])
  return (
    <FocusZoneRegion {...zoneConfig} itemKeys={itemKeys} axis="horizontal" reveal={reveal}>
      {(zone) => (
        <Tiles window={tiles} zone={zone} items={items} itemKeys={itemKeys} tileWidth={tileWidth} gap={gap}>
          {children}
        </Tiles>
      )}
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
  children,
  className,
  expected,
}: WindowedProps<T> & { className?: string; expected?: { size: number; start: number; room: number } }) {
  const content = useRef<HTMLDivElement>(null)
  const parent = useFocusParent()
  const count = items.length
  const size = expected?.size
  const [asked, show] = useState(() => window.begin(count, expected && { ...expected, gap }))
  const shown = useMemo(() => (asked.at(-1)! < count ? asked : asked.filter((index) => index < count)), [asked, count])
  useLayoutEffect(() => {
    window.drawn({ content: content.current!, itemKeys, gap, size, parent, show }, shown)
  }, [window, itemKeys, gap, size, parent, shown])
  useLayoutEffect(() => window.follow(content.current!), [window])
  return (
    <div ref={content} className={className} style={{ gap }}>
      {shown.map((index) => (
        <Item key={itemKeys[index]} item={items[index]!} index={index}>
          {children}
        </Item>
      ))}
    </div>
  )
}

interface ItemProps<T> {
  item: T
  index: number
  children: (item: T, index: number) => ReactNode
}

const Item = memo(<T,>({ item, index, children }: ItemProps<T>) => <div>{children(item, index)}</div>) as <T>(
  props: ItemProps<T>,
) => ReactNode
