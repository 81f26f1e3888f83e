import { focusTree } from '../../../../ui/focus/focus_tree.ts'
import type { KeyPress } from '../../../../ui/focus/keys.ts'
import { KeyRegion } from '../../../../ui/focus/react.tsx'
import { rowAxis } from '../../../../ui/lists/item_axis.ts'
import { reducedMotion } from '../../../../ui/motion/motion.ts'
import { SettingRow, type SettingRowProps } from '../settings_rows.tsx'

/** A row to read. If it is taller than the view, Up and Down first scroll through it, and then move on. */
export const ReadingRow = (row: Omit<SettingRowProps, 'onSelect' | 'hasControls'>) => (
  <KeyRegion onKey={readOn}>
    <SettingRow {...row} />
  </KeyRegion>
)

function readOn({ key, phase }: KeyPress): boolean {
  const row = focusTree.primary?.element
  if (phase === 'up' || (key !== 'up' && key !== 'down') || !row) return false
  const scroller = rowAxis.scrollerOf(row)
  const [text, view] = [row.getBoundingClientRect(), scroller.getBoundingClientRect()]
  const hidden = key === 'down' ? text.bottom - view.bottom : view.top - text.top
  if (hidden <= 1) return false
  const way = Math.min(hidden + edge, view.height * 0.6) / scroller.currentCSSZoom
  scroller.scrollBy({ top: key === 'down' ? way : -way, behavior: reducedMotion() ? 'instant' : 'smooth' })
  return true
}

/** How far to scroll beyond the text, so that its end can be seen. */
const edge = 16
