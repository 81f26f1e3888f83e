import { use, useMemo, useRef, type ReactNode } from 'react'
import { focusTree, type FocusNode } from '../focus/focus_tree.ts'
import type { FocusZoneConfig } from '../focus/focus_zone.ts'
import { FocusZoneRegion } from '../focus/react.tsx'
import type { RowZoneConfig } from './row_zones.ts'
import { AcrossContext, type TilePlace } from './rows_across.ts'
import styles from './placed_tiles.module.css'

/**
 * The zone of a row in a `ZoneRowList`: tiles that each have their place, such as programmes on a time line. Up and Down
 * land on the tile nearest to where the user was.
 */
export function PlacedTiles<T>({
  items,
  itemKey,
  placeOf,
  origin = 0,
  children,
  ...zoneConfig
}: Omit<FocusZoneConfig, 'itemKeys' | 'reveal' | 'axis' | 'columns' | 'policy' | 'preferredKey'> &
  RowZoneConfig & {
    items: readonly T[]
    itemKey: (item: T) => string
    placeOf: (item: T) => TilePlace
    /** The `origin` of the list. */
    origin?: number
    children: (item: T, node: FocusNode) => ReactNode
  }) {
  const across = use(AcrossContext)!
  const itemKeys = useMemo(() => items.map(itemKey), [items, itemKey])
  const elements = useElements(itemKeys)
  const places = useMemo(() => items.map(placeOf), [items, placeOf])
  return (
    <FocusZoneRegion
      {...zoneConfig}
      className={styles.row}
      itemKeys={itemKeys}
      axis="horizontal"
      policy="selectedFirst"
      preferredKey={(keys) => keys[across.nearest(places)]}
      reveal={(index) => {
        // A finger that has taken the focused tile away would be led to its neighbour.
        if (focusTree.highlightMode === 'touch') return
        zoneConfig.reveal()
        across.reveal(places[index]!)
      }}
      onFocus={(key) => {
        across.moveTo(places[itemKeys.indexOf(key)]!)
        zoneConfig.onFocus?.(key)
      }}
    >
      {(zone) =>
        elements.map((key, element) => {
          const index = key === undefined ? -1 : itemKeys.indexOf(key)
          if (index < 0) return null
          const { start, end } = places[index]!
          return (
            <div
              key={element}
              className={styles.tile}
              style={{ insetInlineStart: start - origin, inlineSize: end - start }}
            >
              {children(items[index]!, zone.nodeFor(key!))}
            </div>
          )
        })
      }
    </FocusZoneRegion>
  )
}

/**
 * Which tile stands in which element: what stays keeps its own, what comes takes one that is free. So the browser lays out
 * only what is new when a row goes on.
 */
function useElements(itemKeys: readonly string[]): readonly (string | undefined)[] {
  const last = useRef<{ itemKeys: readonly string[]; elements: readonly (string | undefined)[] }>(undefined)
  if (last.current?.itemKeys !== itemKeys) {
    const coming = new Set(itemKeys)
    const kept = (last.current?.elements ?? []).map((key) =>
      key !== undefined && coming.delete(key) ? key : undefined,
    )
    const free = [...coming]
    last.current = { itemKeys, elements: [...kept.map((key) => key ?? free.shift()), ...free] }
  }
  return last.current.elements
}
