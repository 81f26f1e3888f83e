import { isNarrowLayout } from '../../core/device/layout.ts'
import type { IconName } from '../icons/glyphs.ts'
import { Icon } from '../icons/icon.tsx'
import { useLayout } from '../theme/screen.ts'
import { classNames } from './class_names.ts'
import styles from './menu_row.module.css'
import { PressableSurface, type PressableProps } from './pressable_surface.tsx'

export function MenuRow({
  icon,
  label,
  detail,
  isDestructive = false,
  ...press
}: Omit<PressableProps, 'children'> & { icon: IconName; label: string; detail?: string; isDestructive?: boolean }) {
  const narrow = useLayout(isNarrowLayout)
  return (
    <PressableSurface
      {...press}
      label={label}
      radius={8}
      className={classNames(styles.row, isDestructive && styles.destructive)}
    >
      <Icon name={icon} size={narrow ? 24 : 22} className={styles.icon} />
      <span className={styles.label}>{label}</span>
      {detail && <span className={styles.detail}>{detail}</span>}
    </PressableSurface>
  )
}

export const MenuDivider = () => <hr className={styles.divider} />
