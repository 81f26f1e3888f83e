import type { CSSProperties } from 'react'
import { glyphs, type IconName } from './glyphs.ts'
import styles from './icon.module.css'

/** A glyph in the colour of the text around it. Without a label it is decoration. */
export function Icon({
  name,
  size = 24,
  label,
  mirrored = false,
  className,
  style,
}: {
  name: IconName
  size?: number
  label?: string
  /** Arrows and such point the other way in right-to-left languages. */
  mirrored?: boolean
  className?: string
  style?: CSSProperties
}) {
  return (
    <span
      className={[styles.icon, className].filter(Boolean).join(' ')}
      style={{ inlineSize: size, blockSize: size, ...style }}
      data-mirrored={mirrored || undefined}
      role={label === undefined ? undefined : 'img'}
      aria-label={label}
      aria-hidden={label === undefined}
      // Drawings of our own package, never anything from outside.
      dangerouslySetInnerHTML={{ __html: glyphs[name] }}
    />
  )
}
