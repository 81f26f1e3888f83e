import { useRef, type PointerEvent } from 'react'

const startsAfter = 8

/**
 * Pointer handlers for something that a finger moves along one axis. `move` gets the distance from where the finger
 * began, `end` also the speed in pixels per millisecond. Nothing happens where `mayStart` refuses, or before the finger
 * has clearly moved.
 */
export function useDrag({
  axis,
  mayStart,
  move,
  end,
}: {
  axis: 'x' | 'y'
  mayStart: (target: Element) => boolean
  move: (way: number) => void
  end: (way: number, speed: number) => void
}) {
  const drag = useRef<{ from: number; way: number; at: number; speed: number; isMoving: boolean } | null>(null)
  const place = (event: PointerEvent) => (axis === 'x' ? event.clientX : event.clientY)
  const finish = () => {
    const { current } = drag
    drag.current = null
    if (current?.isMoving) end(current.way, current.speed)
  }
  return {
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0 || !mayStart(event.target as Element)) return
      drag.current = { from: place(event), way: 0, at: event.timeStamp, speed: 0, isMoving: false }
    },
    onPointerMove(event: PointerEvent<HTMLElement>) {
      const { current } = drag
      if (!current) return
      const way = place(event) - current.from
      if (!current.isMoving) {
        if (Math.abs(way) < startsAfter) return
        current.isMoving = true
        event.currentTarget.setPointerCapture(event.pointerId)
      }
      current.speed = (way - current.way) / Math.max(1, event.timeStamp - current.at)
      current.way = way
      current.at = event.timeStamp
      move(way)
    },
    onPointerUp: finish,
    onPointerCancel: finish,
  }
}
