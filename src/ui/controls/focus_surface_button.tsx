import type { ReactNode } from 'react'
import type { IconName } from '../icons/glyphs.ts'
import { Icon } from '../icons/icon.tsx'
import { classNames } from './class_names.ts'
import styles from './focus_surface_button.module.css'
import { PressableSurface, type PressableProps } from './pressable_surface.tsx'

const tones = { surface: undefined, accent: styles.accent, clear: styles.clear }

export interface FocusSurfaceButtonProps extends Omit<PressableProps, 'children'> {
  /** Shown in place of the icon and the label. */
  children?: ReactNode
  icon?: IconName
  /** The icon points the other way in right-to-left languages. */
  isIconMirrored?: boolean
  /** `clear` shows its surface only under the focus. */
  tone?: keyof typeof tones
}

/**
 * The program's usual button, which rises under the focus. The caller's style may set its colours at rest (`--fill`,
 * `--line` and `--ink`) and how far it rises (`--lift`).
 */
export function FocusSurfaceButton({
  children,
  icon,
  isIconMirrored,
  tone = 'surface',
  radius = 'var(--pill-radius)',
  className,
  ...press
}: FocusSurfaceButtonProps) {
  return (
    <PressableSurface {...press} radius={radius} className={classNames(styles.button, tones[tone], className)}>
      {children ?? (
        <>
          {icon && <Icon name={icon} size={20} mirrored={isIconMirrored} />}
          <span className={styles.label}>{press.label}</span>
        </>
      )}
    </PressableSurface>
  )
}

/** The button for the one thing to do on an empty or failed screen. */
export function AccentPillButton(props: Omit<FocusSurfaceButtonProps, 'tone' | 'radius' | 'children'>) {
  return <FocusSurfaceButton {...props} tone="accent" />
}

/** A button with an icon on a translucent circle, for use over pictures. Only screen readers say its label. */
export function CircleIconButton({
  icon,
  isIconMirrored,
  ...press
}: { icon: IconName; isIconMirrored?: boolean } & Omit<PressableProps, 'children' | 'radius'>) {
  return (
    <FocusSurfaceButton {...press} className={styles.round}>
      <Icon name={icon} size={24} mirrored={isIconMirrored} />
    </FocusSurfaceButton>
  )
}

export function NoticeActionPill({
  primary = false,
  ...press
}: { primary?: boolean } & Omit<FocusSurfaceButtonProps, 'tone' | 'radius' | 'children'>) {
  return <FocusSurfaceButton {...press} tone={primary ? 'accent' : 'surface'} className={styles.notice} />
}
