import type { FocusNode } from '../focus/focus_tree.ts'
import styles from './favorites_rail_row.module.css'
import { PressableSurface } from './pressable_surface.tsx'

/** One section among several: a row of a column at the side, or a chip of a strip above the content. */
export function FavoritesRailRow({
  chip = false,
  label,
  count,
  selected,
  node,
  onSelect,
}: {
  chip?: boolean
  label: string
  /** As the row shows it. */
  count: string
  selected: boolean
  node: FocusNode
  onSelect: () => void
}) {
  return (
    <PressableSurface
      node={node}
      label={label}
      selected={selected}
      onSelect={onSelect}
      radius={chip ? 'var(--pill-radius)' : 8}
      className={chip ? styles.chip : styles.row}
    >
      <span className={styles.label}>{label}</span>
      <span className={styles.count}>{count}</span>
    </PressableSurface>
  )
}
