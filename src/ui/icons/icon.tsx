import { classNames } from '../controls/class_names.ts'
import { glyphs, type IconName } from './glyphs.ts'
import styles from './icon.module.css'

/** An icon in the colour of the text around it. Screen readers skip it, so whatever it stands on needs a label. */
export function Icon({
  name,
  size = 24,
  mirrored = false,
  className,
}: {
  name: IconName
  size?: number
  /** Mirrors the icon in right-to-left languages, as arrows need it. */
  mirrored?: boolean
  className?: string
}) {
  return (
    <span
      className={classNames(styles.icon, className)}
      style={{ inlineSize: size, blockSize: size }}
      data-mirrored={mirrored || undefined}
      aria-hidden
      // Safe: the SVG comes from our own icon table, never from outside.
      dangerouslySetInnerHTML={{ __html: glyphs[name] }}
    />
  )
}
