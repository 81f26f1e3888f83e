import { useEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import { afterNextFrame } from './frames.ts'

const perFrame = 4
const waiting = new Set<() => void>()
let isUnderWay = false

function drawLater() {
  if (!isUnderWay) afterNextFrame(drawSome)
  isUnderWay = true
}

function drawSome() {
  isUnderWay = false
  const next = [...waiting].slice(0, perFrame)
  for (const draw of next) waiting.delete(draw)
  flushSync(() => {
    for (const draw of next) draw()
  })
  if (waiting.size > 0) drawLater()
}

/**
 * For what many parts of a page show alike and is drawn anew in all of them: each gets the new value when its turn comes,
 * a few a frame, so that keys needn't wait for all. `isNow` tells of the value still shown whether it must go at once.
 */
export function useInTurn<T>(newest: T, isNow: (shown: T) => boolean): T {
  const [shown, show] = useState(newest)
  const isDue = shown !== newest && isNow(shown)
  if (isDue) show(newest)
  useEffect(() => {
    if (shown === newest) return
    const draw = () => show(newest)
    waiting.add(draw)
    drawLater()
    return () => void waiting.delete(draw)
  }, [shown, newest])
  return isDue ? newest : shown
}
