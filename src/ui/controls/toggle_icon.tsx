import type { IconName } from '../icons/glyphs.ts'
import { Icon } from '../icons/icon.tsx'
import { useLayoutMetrics } from '../layout/layout_metrics.tsx'
import { classNames } from './class_names.ts'
import styles from './toggle_icon.module.css'

/** What a `PressableSurface` shows as a square button: it inverts while the surface has the focus. */
export function ToggleIcon({
  icon,
  spinning = false,
}: {
  icon: IconName
  /** Stops where it is when this ends. */
  spinning?: boolean
}) {
  const { buttonSize, buttonGlyphSize } = useLayoutMetrics()
  return (
    <div className={styles.face} style={{ inlineSize: buttonSize, blockSize: buttonSize }}>
      <Icon name={icon} size={buttonGlyphSize} className={classNames(styles.icon, spinning && styles.spinning)} />
    </div>
  )
}
