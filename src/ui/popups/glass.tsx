import type { CSSProperties, ReactNode } from 'react'
import styles from './glass.module.css'

/** The frame of a sheet that floats; what doesn't fit scrolls: open it with `{ background: 'transparent' }`. */
export function GlassSheet({
  title,
  children,
  style,
}: {
  /** What the choices below it are for, in one line. */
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
