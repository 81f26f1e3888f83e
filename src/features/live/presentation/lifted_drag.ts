import { useRef } from 'react'
import { useContainer } from '../../../core/state/react.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { useDrag } from '../../../ui/popups/drag.ts'
import { keepLifted, moveLiftedTo } from '../application/channel_moves.ts'

const stepAtEdgeMs = 100

/** A finger takes the lifted row with it, place by place. Beyond the list's edge, the list comes along. */
export function useLiftedDrag({
  node,
  index,
  rowHeight,
  isLifted,
}: {
  node: FocusNode
  index: number
  rowHeight: number
  isLifted: boolean
}) {
  const c = useContainer()
  const state = useRef({ from: 0, way: 0, top: 0, bottom: 0, endedAt: -Infinity, timer: 0 })
  const { current: drag } = state
  const latest = useRef(index)
  latest.current = index
  const follow = () => moveLiftedTo(c, drag.from + Math.round(drag.way / rowHeight))
  const handlers = useDrag({
    axis: 'y',
    mayStart() {
      if (!isLifted) return false
      const row = node.element!.getBoundingClientRect()
      const list = node.element!.closest('[role=list]')!.getBoundingClientRect()
      Object.assign(drag, { from: index, way: 0, top: list.top - row.top, bottom: list.bottom - row.bottom })
      return true
    },
    move(way) {
      const isBeyond = way < drag.top || way > drag.bottom
      drag.way = way / node.element!.currentCSSZoom
      follow()
      if (!isBeyond) {
        clearInterval(drag.timer)
        drag.timer = 0
      } else {
        drag.timer ||= window.setInterval(() => {
          const step = drag.way < 0 ? -1 : 1
          if (moveLiftedTo(c, latest.current + step)) drag.from += step
        }, stepAtEdgeMs)
      }
    },
    end() {
      clearInterval(drag.timer)
      Object.assign(drag, { timer: 0, endedAt: performance.now() })
      keepLifted(c).catch(reportError)
    },
  })
  return {
    handlers,
    /** A mouse clicks when it lets go. */
    hasJustEnded: () => performance.now() - drag.endedAt < 50,
  }
}
