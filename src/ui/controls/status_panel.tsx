import { isTvLayout } from '../../core/device/layout.ts'
import type { FocusNode } from '../focus/focus_tree.ts'
import type { IconName } from '../icons/glyphs.ts'
import { Icon } from '../icons/icon.tsx'
import { useShellBottomInset } from '../layout/shell_bottom.tsx'
import { useLayout } from '../theme/screen.ts'
import { classNames } from './class_names.ts'
import { AccentPillButton } from './focus_surface_button.tsx'
import styles from './status_panel.module.css'

interface StatusPanelProps {
  icon: IconName
  title: string
  message?: string
  /** The button for the one thing that helps, such as "Retry". */
  action?: { label: string; onSelect: () => void; autofocus?: boolean; node?: FocusNode }
}

/**
 * Tells why a list or page is empty, or what went wrong. It stands in the middle of its space and scrolls if it must.
 */
export function StatusPanel(props: StatusPanelProps) {
  const television = useLayout(isTvLayout)
  return <Panel {...props} kind="list" iconSize={television ? 72 : 56} />
}

/** Tells why a page of movies or series is empty, or what went wrong. */
export function VodStatusPanel(props: StatusPanelProps) {
  return <Panel {...props} kind="vod" iconSize={80} />
}

const kinds = { list: styles.list, vod: styles.vod }

function Panel({
  icon,
  title,
  message,
  action,
  kind,
  iconSize,
}: StatusPanelProps & { kind: keyof typeof kinds; iconSize: number }) {
  const bottomInset = useShellBottomInset()
  return (
    <div className={styles.frame} style={{ paddingBlockEnd: bottomInset }}>
      <div className={classNames(styles.panel, kinds[kind])} role="status">
        <Icon name={icon} size={iconSize} className={styles.icon} />
        <h2 className={kind === 'vod' ? 'typeTitle' : 'typeSubtitle'}>{title}</h2>
        {message && <p className={styles.message}>{message}</p>}
        {action && <AccentPillButton {...action} />}
      </div>
    </div>
  )
}
