import type { CSSProperties, ReactNode } from 'react'
import styles from './glass.module.css'

/**
 * The frame of a floating sheet, which scrolls when its content doesn't fit. Open the sheet with `{ background:
 * 'transparent' }`.
 */
export function GlassSheet({
  title,
  children,
  style,
}: {
  /** A heading of one line, which says what the choices below are for. */
  title?: string
  children: ReactNode
  /** The sheet's largest size. */
  style?: CSSProperties
}) {
  return (
    <div className={styles.sheet} style={style}>
      {title && (
        <h2 className={styles.title} dir="auto">
          {title}
        </h2>
      )}
      {children}
    </div>
  )
}
