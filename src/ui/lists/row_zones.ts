import type { FocusNeighbours, FocusZoneConfig } from '../focus/focus_zone.ts'

/**
 * The part of a focus zone's configuration that keeps its row in view, and hands the focus to the rows above and below,
 * which may not exist yet.
 */
export interface RowZoneConfig extends Required<Pick<FocusZoneConfig, 'zoneId' | 'neighbours' | 'ensureZone'>> {
  /** Brings the row into view. */
  readonly reveal: () => void
}

/**
 * Makes the configuration for lists whose rows each hold a focus zone: `rowZones(…)(index)` gives that of one row. All
 * rows have the same `neighbours`, but `above` only counts for the first row and `below` for the last.
 */
export function rowZones({
  name,
  rowKeys,
  reveal,
  neighbours = {},
}: {
  /** The text that the ids of all these zones begin with. */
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
