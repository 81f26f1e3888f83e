import { useEffect, useRef } from 'react'
import { useContainer } from '../../../core/state/react.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { useDrag } from '../../../ui/popups/drag.ts'
import { keepLifted, moveLiftedBy, moveLiftedTo } from '../application/channel_moves.ts'
import { editMode } from '../../library/application/edit_mode.ts'

const stepAtEdgeMs = 100

/** Lets a finger move the lifted row, place by place. Beyond the list's edge, the list scrolls along. */
export function useLiftedDrag(node: FocusNode, rowHeight: number, isLifted: boolean) {
  const c = useContainer()
  const { current: drag } = useRef({ from: 0, way: 0, top: 0, bottom: 0, endedAt: -Infinity, timer: 0 })
  const rest = () => {
    clearInterval(drag.timer)
    drag.timer = 0
  }
  // Stops the scrolling if the row disappears under the finger: no event tells then that the finger has left.
  useEffect(() => () => clearInterval(drag.timer), [drag])
  const handlers = useDrag({
    axis: 'y',
    mayStart() {
      const { lift } = c.read(editMode)
      if (!isLifted || !lift) return false
      const row = node.element!.getBoundingClientRect()
      const list = node.element!.closest('[role=list]')!.getBoundingClientRect()
      Object.assign(drag, { from: lift.index, way: 0, top: list.top - row.top, bottom: list.bottom - row.bottom })
      return true
    },
    move(way) {
      drag.way = way / node.element!.currentCSSZoom
      moveLiftedTo(c, drag.from + Math.round(drag.way / rowHeight))
      if (way >= drag.top && way <= drag.bottom) return rest()
      drag.timer ||= window.setInterval(() => {
        const step = drag.way < 0 ? -1 : 1
        if (moveLiftedBy(c, step)) drag.from += step
      }, stepAtEdgeMs)
    },
    end() {
      rest()
      drag.endedAt = performance.now()
      keepLifted(c).catch(reportError)
    },
  })
  return {
    handlers,
    /** True right after a drag, when a mouse still sends a click that must do nothing. */
    hasJustEnded: () => performance.now() - drag.endedAt < 50,
  }
}
