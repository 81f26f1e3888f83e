import type { CSSProperties, ReactNode } from 'react'
import { useLayoutMetrics } from '../layout/layout_metrics.tsx'
import styles from './action_button_face.module.css'
import { classNames } from './class_names.ts'

/**
 * What a `PressableSurface` shows as a large button: it inverts while the surface has the focus. A style of the caller's
 * may set `--fill`, `--line` and `--rise`, the way it moves then.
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
  /** As wide as its parent, the label at the start. */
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
