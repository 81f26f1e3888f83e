import type { ReactNode } from 'react'
import { isTvLayout } from '../../core/device/layout.ts'
import type { FocusNode } from '../focus/focus_tree.ts'
import type { IconName } from '../icons/glyphs.ts'
import { Icon } from '../icons/icon.tsx'
import { useLayout } from '../theme/screen.ts'
import { classNames } from './class_names.ts'
import { PressableSurface, type PressableProps } from './pressable_surface.tsx'
import styles from './settings_row_card.module.css'

/** One row of a settings page. Without an action it only tells something, and can still have the focus. */
export function SettingsRowCard({
  icon,
  title,
  subtitle,
  note,
  trailing,
  active = false,
  hasControls = false,
  children,
  node,
  cancels,
  onSelect,
}: Pick<PressableProps, 'cancels'> & {
  icon: IconName
  title: string
  /** The present value, or what the row does. */
  subtitle?: string
  note?: string
  trailing?: ReactNode
  /** Highlights the row, for example while its options are shown beside the list. */
  active?: boolean
  /** Lets `trailing` go below the text where the text would get too narrow. */
  hasControls?: boolean
  /** A longer text below the title, the subtitle and the note. */
  children?: ReactNode
  node?: FocusNode
  onSelect?: () => void
}) {
  const television = useLayout(isTvLayout)
  return (
    <PressableSurface
      node={node}
      label={title}
      role={onSelect ? 'button' : 'group'}
      cancels={cancels}
      onSelect={onSelect}
      focusScale={1.02}
      tvFocusScale={1.02}
      pressIn={onSelect !== undefined}
      radius={12}
      className={classNames(
        styles.card,
        (onSelect || hasControls) && styles.pressable,
        hasControls && styles.withControls,
        active && styles.active,
        children !== undefined && styles.long,
      )}
    >
      <Icon name={icon} size={television ? 30 : 24} />
      <div className={styles.texts}>
        <div className={styles.title}>{title}</div>
        {subtitle && <div className={styles.subtitle}>{subtitle}</div>}
        {note && <div className={styles.note}>{note}</div>}
        {children}
      </div>
      {trailing && <div className={styles.trailing}>{trailing}</div>}
    </PressableSurface>
  )
}

/** The present value of a setting, for use inside the text that explains it. */
export function CurrentValueLabel({ value, caption }: { value: string; caption?: string }) {
  return (
    <div>
      {caption && <div className={styles.caption}>{caption}</div>}
      <div className={styles.value}>{value}</div>
    </div>
  )
}
