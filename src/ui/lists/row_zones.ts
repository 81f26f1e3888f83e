import type { FocusNeighbours, FocusZoneConfig } from '../focus/focus_zone.ts'

/** What a row's zone needs to stay in view, and to hand the focus on to rows above and below that may not exist yet. */
export interface RowZoneConfig extends Required<Pick<FocusZoneConfig, 'zoneId' | 'neighbours' | 'ensureZone'>> {
  /** Brings the row into view. */
  readonly reveal: () => void
}

/**
 * For lists whose rows each hold a zone: `rowZones(…)(index)` gives the row's part of its zone's configuration. The
 * neighbours are those of all rows, `above` only of the first and `below` of the last.
 */
export function rowZones({
  name,
  rowKeys,
  reveal,
  neighbours = {},
}: {
  /** What the ids of all these zones begin with. */
  name: string
  rowKeys: readonly string[]
  /** Brings the row into view and builds it. */
  reveal: (index: number) => void
  neighbours?: FocusNeighbours
}): (index: number) => RowZoneConfig {
  const idOf = (index: number) => (index in rowKeys ? `${name}.${rowKeys[index]}` : undefined)
  return (index) => ({
    zoneId: idOf(index)!,
    neighbours: {
      ...neighbours,
      above: idOf(index - 1) ?? neighbours.above,
      below: idOf(index + 1) ?? neighbours.below,
    },
    reveal: () => reveal(index),
    ensureZone: async (zoneId) => reveal(zoneId === idOf(index - 1) ? index - 1 : index + 1),
  })
}
