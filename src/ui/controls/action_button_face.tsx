import type { CSSProperties, ReactNode } from 'react'
import { useLayoutMetrics } from '../layout/layout_metrics.tsx'
import styles from './action_button_face.module.css'
import { classNames } from './class_names.ts'

/**
 * The look of a large button, for use inside a `PressableSurface`. Its colours are inverted while the surface has the
 * focus. The caller's style may set `--fill`, `--line` and `--rise` (how the face moves under the focus).
 */
export function ActionButtonFace({
  label,
  leading,
  trailing,
  stretched = false,
  className,
  style,
}: {
  label: string
  leading?: ReactNode
  trailing?: ReactNode
  /** Puts the label at the start, for a button as wide as its parent. */
  stretched?: boolean
  className?: string
  style?: CSSProperties
}) {
  const metrics = useLayoutMetrics()
  return (
    <div
      className={classNames(styles.face, stretched && styles.stretched, className)}
      style={{
        gap: metrics.actionGap,
        padding: `${metrics.actionPaddingBlock}px ${metrics.actionPaddingInline}px`,
        fontSize: `calc(${metrics.actionTextSize}px * var(--text-scale))`,
        ...style,
      }}
    >
      {leading}
      <span className={styles.label}>{label}</span>
      {trailing}
    </div>
  )
}
