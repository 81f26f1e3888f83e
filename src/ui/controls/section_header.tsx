import type { CSSProperties, ReactNode } from 'react'
import { contentSidePadding } from '../layout/layout_metrics.tsx'
import { useLayout } from '../theme/screen.ts'
import styles from './section_header.module.css'

/** The title above a row or grid. */
export function SectionHeader({
  title,
  subtitle,
  count,
  trailing,
}: {
  title: string
  subtitle?: string
  /** The number of entries as text, such as "1,204 movies". */
  count?: string
  /** Stands at the end of the line, as a rule a "See all" button in a focus zone of its own. */
  trailing?: ReactNode
}) {
  const side = useLayout(contentSidePadding)
  return (
    <div className={styles.header} style={{ '--side': `${side}px` } as CSSProperties}>
      <div className={styles.texts}>
        <div className={styles.line}>
          <h2 className={styles.title} dir="auto">
            {title}
          </h2>
          {count && <span className={styles.count}>{count}</span>}
        </div>
        {subtitle && <div className={styles.subtitle}>{subtitle}</div>}
      </div>
      {trailing}
    </div>
  )
}
