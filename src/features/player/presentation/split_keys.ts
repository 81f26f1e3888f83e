import type { LayoutScreen } from '../../../core/device/layout.ts'
import type { FocusDirection } from '../../../ui/focus/focus_zone.ts'
import { playEdgeBump } from '../../../ui/focus/react.tsx'
import { layoutScreen } from '../../../ui/theme/screen.ts'
import { splitView } from '../application/split_view.ts'
import type { PlayerPage } from './player_page.ts'

/** True for a screen that is higher than wide: one picture stands above the other there. */
export const isHigh = ({ width, height }: LayoutScreen) => height > width

/** Moves the focus to the other pane. Where there is none below, Down opens the options. */
export function movePane(page: PlayerPage, direction: FocusDirection) {
  const { c, split } = page
  const { paneIds, focusedPaneId } = c.read(splitView)
  const forward = isHigh(c.read(layoutScreen)) ? 'below' : 'end'
  const back = forward === 'below' ? 'above' : 'start'
  const next = direction === forward ? paneIds[1] : direction === back ? paneIds[0] : focusedPaneId
  if (next !== undefined && next !== focusedPaneId) split.focus(next)
  else if (direction === 'below') page.openOptions()
  else playEdgeBump(page.picture.element, direction)
}
