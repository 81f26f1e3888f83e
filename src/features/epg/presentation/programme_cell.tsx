import type { GridProgramme } from '../../../database/epg_dao.ts'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { useFocusRef } from '../../../ui/focus/react.tsx'
import type { ProgramAirState } from '../application/programme_air.ts'
import styles from './programme_cell.module.css'

/**
 * A hundred of them come with each page of the guide, so they only have the focus; presses are their row's. What doesn't
 * fit beside the title's first words is left out, the time first.
 */
export function ProgrammeCell({
  programme: { title },
  time,
  air,
  cellKey,
  node,
}: {
  programme: GridProgramme
  /** When it starts. */
  time: string
  air: ProgramAirState
  /** In the row's zone. */
  cellKey: string
  node: FocusNode
}) {
  const ref = useFocusRef<HTMLDivElement>(node)
  return (
    <div ref={ref} role="button" aria-label={title} className={styles.cell} data-air={air} data-key={cellKey}>
      <div className={styles.title} dir="auto">
        {title}
      </div>
      <div className={styles.line}>
        <span dir="ltr">{time}</span>
      </div>
    </div>
  )
}
