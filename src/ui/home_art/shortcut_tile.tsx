/*
 * Draws a pressable tile with a painted icon above or beside its label, as the stylesheet decides,
 * and leaves what happens on selection to the caller.
 */
import { PressableSurface } from '../controls/pressable_surface.tsx'
import type { FocusNode } from '../focus/focus_tree.ts'
import { PaintedIcon, type PaintedIconName } from '../icons/painted_icon.tsx'
import styles from './shortcut_tile.module.css'

/** Opens a section of the program from the home screen of a phone. */
export function ShortcutTile({
  icon,
  label,
  node,
  onSelect,
}: {
  icon: PaintedIconName
  label: string
  node?: FocusNode
  onSelect: () => void
}) {
  // The label is handed over twice: to the surface as its own label, and as the text that is seen
  // in the tile.
  return (
    <PressableSurface node={node} label={label} onSelect={onSelect} pressIn radius={12} className={styles.tile}>
      <PaintedIcon name={icon} size={24} />
      <span className={styles.label}>{label}</span>
    </PressableSurface>
  )
}
