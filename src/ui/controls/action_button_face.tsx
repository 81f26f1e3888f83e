import type { ReactNode } from 'react'
import { useLayoutMetrics } from '../layout/layout_metrics.tsx'
import styles from './action_button_face.module.css'
import { classNames } from './class_names.ts'

/**
 * The look of a large button, for use inside a `PressableSurface`. Its colours are inverted while the surface has the
 * focus.
 */
export function ActionButtonFace({
  label,
  leading,
  trailing,
  stretched = false,
  className,
}: {
  label: string
  leading?: ReactNode
  trailing?: ReactNode
  /** Puts the label at the start, for a button as wide as its parent. */
  stretched?: boolean
  className?: string
}) {
  const metrics = useLayoutMetrics()
  return (
    <div
      className={classNames(styles.face, stretched && styles.stretched, className)}
      style={{
        gap: metrics.actionGap,
        padding: `${metrics.actionPaddingBlock}px ${metrics.actionPaddingInline}px`,
        fontSize: `calc(${metrics.actionTextSize}px * var(--text-scale))`,
      }}
    >
      {leading}
      <span className={styles.label}>{label}</span>
      {trailing}
    </div>
  )
}
