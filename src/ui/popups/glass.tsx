import type { CSSProperties, ReactNode } from 'react'
import styles from './glass.module.css'

/** The frosted frame of a sheet that floats; what doesn't fit scrolls: open it with `{ background: 'transparent' }`. */
export function GlassSheet({
  children,
  style,
}: {
  children: ReactNode
  /** Its largest size. */
  style?: CSSProperties
}) {
  return (
    <div className={styles.sheet} style={style}>
      {children}
    </div>
  )
}

/** A frosted part of a page, with square corners and a line of light along its top. */
export function FrostedPanel({ children }: { children: ReactNode }) {
  return <div className={styles.panel}>{children}</div>
}
