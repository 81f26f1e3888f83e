import { isNarrowLayout, isTvLayout, isWideLayout } from '../../core/device/layout.ts'
import type { IconName } from '../icons/glyphs.ts'
import { Icon } from '../icons/icon.tsx'
import { useLayout } from '../theme/screen.ts'
import { classNames } from './class_names.ts'
import { FocusSurfaceButton } from './focus_surface_button.tsx'
import styles from './menu_row.module.css'
import { PressableSurface, type PressableProps } from './pressable_surface.tsx'

type MenuRowProps = Omit<PressableProps, 'children'> & { icon: IconName; label: string }

/** An entry of a menu in a sheet. */
export function MenuRow({
  icon,
  label,
  detail,
  isDestructive = false,
  ...press
}: MenuRowProps & { detail?: string; isDestructive?: boolean }) {
  const narrow = useLayout(isNarrowLayout)
  return (
    <PressableSurface
      {...press}
      label={label}
      highlight="spotlight"
      radius={8}
      className={classNames(styles.row, isDestructive && styles.destructive)}
    >
      <Icon name={icon} size={narrow ? 24 : 22} className={styles.icon} />
      <span className={styles.label}>{label}</span>
      {detail && <span className={styles.detail}>{detail}</span>}
    </PressableSurface>
  )
}

/** The denser entry of long menus. */
export function MenuActionRow({ icon, label, ...press }: MenuRowProps) {
  const roomy = useLayout((screen) => isTvLayout(screen) || isWideLayout(screen))
  return (
    <FocusSurfaceButton {...press} label={label} tone="clear" radius={roomy ? 12 : 8} className={styles.action}>
      <Icon name={icon} size={20} className={styles.icon} />
      <span className={styles.label}>{label}</span>
    </FocusSurfaceButton>
  )
}

export const MenuDivider = () => <hr className={styles.divider} />
