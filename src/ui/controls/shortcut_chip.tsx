import type { IconName } from '../icons/glyphs.ts'
import { Icon } from '../icons/icon.tsx'
import { classNames } from './class_names.ts'
import { PressableSurface, type PressableProps } from './pressable_surface.tsx'
import styles from './shortcut_chip.module.css'

/** A place to go to, in a phone's menu of more places. */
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
