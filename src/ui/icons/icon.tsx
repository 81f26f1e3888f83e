import { classNames } from '../controls/class_names.ts'
import { glyphs, type IconName } from './glyphs.ts'
import styles from './icon.module.css'

/** A glyph in the colour of the text around it. It is decoration: whatever it stands on has a name of its own. */
export function Icon({
  name,
  size = 24,
  mirrored = false,
  className,
}: {
  name: IconName
  size?: number
  /** Arrows and such point the other way in right-to-left languages. */
  mirrored?: boolean
  className?: string
}) {
  return (
    <span
      className={classNames(styles.icon, className)}
      style={{ inlineSize: size, blockSize: size }}
      data-mirrored={mirrored || undefined}
      aria-hidden
      // Drawings of our own package, never anything from outside.
      dangerouslySetInnerHTML={{ __html: glyphs[name] }}
    />
  )
}
