import type { IconName } from '../icons/glyphs.ts'
import { Icon } from '../icons/icon.tsx'
import { classNames } from './class_names.ts'
import { PressableSurface, type PressableProps } from './pressable_surface.tsx'
import styles from './shortcut_chip.module.css'

/** Opens a section of the program from the "More" sheet of a phone. */
export function ShortcutChip({
  icon,
  label,
  atStart = false,
  ...press
}: Omit<PressableProps, 'children'> & { icon: IconName; label: string; atStart?: boolean }) {
  return (
    <PressableSurface
      {...press}
      label={label}
      pressIn
      radius={12}
      className={classNames(styles.chip, atStart && styles.atStart)}
    >
      <Icon name={icon} size={24} className={styles.icon} />
      <span className={styles.label}>{label}</span>
    </PressableSurface>
  )
}
