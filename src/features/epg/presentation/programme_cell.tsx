import { memo, type CSSProperties } from 'react'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { useFocusRef } from '../../../ui/focus/react.tsx'
import type { ProgramAirState } from '../application/programme_air.ts'
import styles from './programme_cell.module.css'

/** The greatest width of a narrow cell while it has the focus. The style sheet has the same number. */
export const unfoldedWidth = 300

/**
 * A programme in the guide. About a hundred cells are drawn when the guide turns, so each does little: the row handles
 * the presses, and a time that doesn't fit is left out, since text that is cut off costs time with each key. `memo`
 * helps because most cells stay when the guide turns.
 */
export const ProgrammeCell = memo(function ProgrammeCell({
  title,
  time,
  isCut,
  unfolds,
  air,
  widthInView,
  cellKey,
  node,
}: {
  title: string
  /** When the programme starts, if there is room to say so. */
  time: string | null
  /** True when the title may be longer than its lines, and so has to be cut off. */
  isCut: boolean
  /**
   * Set when the cell is too narrow to be read. With the focus it then covers the next programme, or near the end of
   * the window the one before.
   */
  unfolds: 'forward' | 'back' | undefined
  air: ProgramAirState
  /** Set when only the end of the programme is in view: the width of that part. The title then stands there. */
  widthInView: number | undefined
  /** The cell's key in the zone of its row. */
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
      data-begun={widthInView !== undefined || undefined}
      style={widthInView === undefined ? undefined : ({ '--in-view': `${widthInView}px` } as CSSProperties)}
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
