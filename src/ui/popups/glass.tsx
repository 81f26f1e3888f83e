import type { CSSProperties, ReactNode } from 'react'
import { isNarrowLandscape } from '../../core/device/layout.ts'
import { useLayout } from '../theme/screen.ts'
import styles from './glass.module.css'

/** The frosted frame of a sheet that floats: open it with `{ background: 'transparent' }`. */
export function GlassSheet({
  children,
  margin = 16,
  padding = 20,
  scrollsWhenLow = false,
  style,
}: {
  children: ReactNode
  margin?: number
  padding?: number
  /** On a phone held sideways the content scrolls. */
  scrollsWhenLow?: boolean
  /** Its largest size. */
  style?: CSSProperties
}) {
  const isLow = useLayout(isNarrowLandscape)
  return (
    <div
      className={styles.sheet}
      data-scrolls={(scrollsWhenLow && isLow) || undefined}
      style={{ margin, padding, ...style }}
    >
      {children}
    </div>
  )
}

/** A frosted part of a page, with square corners and a line of light along its top. */
export function FrostedPanel({ children }: { children: ReactNode }) {
  return <div className={styles.panel}>{children}</div>
}
