import type { CSSProperties, ReactNode } from 'react'
import { classNames } from '../controls/class_names.ts'
import styles from './glass_panel.module.css'

const sections = { sidebar: styles.sidebar, list: styles.list, preview: styles.preview }

/** The background of a column on the live TV screen. Texts on it are brighter than elsewhere. */
export function GlassPanel({
  section,
  radius = 16,
  children,
}: {
  section: keyof typeof sections
  radius?: number
  children: ReactNode
}) {
  return (
    <div className={classNames(styles.panel, sections[section])} style={{ '--radius': `${radius}px` } as CSSProperties}>
      {children}
    </div>
  )
}
