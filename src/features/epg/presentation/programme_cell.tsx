import { memo } from 'react'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { useFocusRef } from '../../../ui/focus/react.tsx'
import type { ProgramAirState } from '../application/programme_air.ts'
import styles from './programme_cell.module.css'

/** At most, of a narrow one that has the focus: its style says the same. */
export const unfoldedWidth = 300

/**
 * A hundred of them come with each page of the guide, so they only have the focus; presses are their row's. Whatever is cut
 * off or fades costs time with each key, so a time that doesn't fit is left out. Most stay when the guide goes on.
 */
export const ProgrammeCell = memo(function ProgrammeCell({
  title,
  time,
  isCut,
  unfolds,
  air,
  cellKey,
  node,
}: {
  title: string
  /** When the programme starts, if there is room to say so. */
  time: string | null
  /** The title may be longer than its lines. */
  isCut: boolean
  /** Too narrow to be read: with the focus it covers what comes next, or at the edge of the page what was before. */
  unfolds: 'forward' | 'back' | undefined
  air: ProgramAirState
  /** In the row's zone. */
  cellKey: string
  node: FocusNode
}) {
  const ref = useFocusRef<HTMLDivElement>(node)
  return (
    <div
      ref={ref}
      role="button"
      aria-label={title}
      className={styles.cell}
      data-air={air}
      data-unfolds={unfolds}
      data-key={cellKey}
    >
      <div className={styles.title} dir="auto" data-cut={isCut || undefined}>
        {title}
      </div>
      <div className={styles.line}>{time !== null && <bdi>{time}</bdi>}</div>
    </div>
  )
})
