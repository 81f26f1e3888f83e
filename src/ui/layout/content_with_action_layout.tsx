import type { CSSProperties, ReactNode } from 'react'
import { isNarrowLayout } from '../../core/device/layout.ts'
import { SectionAmbientBackdrop } from '../backdrop/section_ambient_backdrop.tsx'
import { sectionAccents } from '../backdrop/section_accents.ts'
import { classNames } from '../controls/class_names.ts'
import { SkipActionButton } from '../controls/primary_action_button.tsx'
import { useLayout } from '../theme/screen.ts'
import styles from './content_with_action_layout.module.css'

/** A full page that asks for one decision: its content, and below it the button, which is always in view. */
export function ContentWithActionLayout({
  children,
  action,
  onSkip,
  maxActionWidth = 400,
  extraBottom = 0,
}: {
  children: ReactNode
  /** As a rule a `PrimaryActionButton`. */
  action?: ReactNode
  /** Adds a "Skip" button in the corner. */
  onSkip?: () => void
  maxActionWidth?: number
  /** Pixels that are kept free above the button, on phones only. */
  extraBottom?: number
}) {
  const narrow = useLayout(isNarrowLayout)
  return (
    <div className={styles.page}>
      <SectionAmbientBackdrop accent={sectionAccents.movies} />
      <div
        className={classNames(styles.column, narrow && styles.narrow)}
        style={{ '--extra-bottom': `${extraBottom}px` } as CSSProperties}
      >
        <div className={styles.content}>{children}</div>
        {action && (
          <div className={styles.action} style={narrow ? undefined : { maxInlineSize: maxActionWidth }}>
            {action}
          </div>
        )}
      </div>
      {onSkip && (
        <div className={styles.skip}>
          <SkipActionButton onSelect={onSkip} />
        </div>
      )}
    </div>
  )
}
