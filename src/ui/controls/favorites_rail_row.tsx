import type { FocusNode } from '../focus/focus_tree.ts'
import styles from './favorites_rail_row.module.css'
import { PressableSurface } from './pressable_surface.tsx'

/** Chooses one of several sections: a row in a column at the side, or a chip in a strip above the content. */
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
  /** The number of entries, as text. */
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
      <span className={styles.label} dir="auto">
        {label}
      </span>
      <span className={styles.count}>{count}</span>
    </PressableSurface>
  )
}
