import { PressableSurface } from '../../../ui/controls/pressable_surface.tsx'
import type { GridProgramme } from '../../../database/epg_dao.ts'
import { useClockTime } from '../../../ui/clock_time.ts'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { airState } from '../application/programme_air.ts'
import styles from './programme_cell.module.css'

/** What doesn't fit beside the title's first words is left out, the time first. */
export function ProgrammeCell({
  programme,
  now,
  node,
  onSelect,
}: {
  programme: GridProgramme
  now: Date
  node: FocusNode
  onSelect: () => void
}) {
  const clockTime = useClockTime()
  const { title, start } = programme
  return (
    <PressableSurface
      node={node}
      label={title}
      highlight="soft"
      radius={12}
      className={styles.cell}
      onSelect={onSelect}
    >
      <div className={styles.title} dir="auto" data-air={airState(programme, now)}>
        {title}
      </div>
      <div className={styles.line}>
        <span className={styles.time} dir="ltr">
          {clockTime(start)}
        </span>
      </div>
    </PressableSurface>
  )
}
