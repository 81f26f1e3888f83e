import { useLayoutEffect, useRef, useState } from 'react'
import { HeldFinger } from '../../../ui/controls/held_finger.ts'

/** Where a finger went down on an element, and the element's size. */
export interface FingerPlace {
  /** From 0 at the element's left edge to 1 at its right edge. */
  readonly across: number
  readonly width: number
  readonly height: number
}

/** Follows a finger that has clearly moved along one axis. `way` is its distance from where it went down. */
export interface FingerDrag {
  move?(way: number): void
  end(way: number, speed: number): void
  cancel?(): void
}

export interface FingerTarget {
  /** Begins a drag. Null where a drag along this axis does nothing. */
  drag(axis: 'x' | 'y', from: FingerPlace): FingerDrag | null
  tap?(): void
  /** Null where a double tap does nothing. A single tap then takes effect without waiting for a second one. */
  doubleTap?: ((at: FingerPlace) => void) | null
  twoFingers?(): void
  /** Called when a finger has rested for half a second where it went down. */
  hold?(): void
}

/** The part of a pointer event that `Fingers` reads. */
export interface FingerEvent {
  readonly pointerId: number
  readonly isPrimary: boolean
  readonly button: number
  readonly clientX: number
  readonly clientY: number
  readonly timeStamp: number
  readonly currentTarget: Pick<Element, 'getBoundingClientRect' | 'setPointerCapture'>
}

/** A finger within this many pixels counts as resting, since it always trembles. */
const slop = 10
const secondTapMs = 300
/** The last part of a drag, from which its speed is taken. */
const speedMs = 100

interface Gesture {
  readonly id: number
  readonly from: FingerPlace
  readonly x: number
  readonly y: number
  axis: 'x' | 'y' | null
  drag: FingerDrag | null
  /** The finger's distances along the axis, with their times. */
  steps: { at: number; way: number }[]
  hasMoreFingers: boolean
}

/** Tells taps, drags and gestures of two fingers apart. A gesture lasts from the first finger to the last. */
export class Fingers {
  readonly #target: () => FingerTarget
  readonly #down = new Set<number>()
  #gesture: Gesture | null = null
  #firstTap: ReturnType<typeof setTimeout> | undefined
  readonly #held = new HeldFinger()

  constructor(target: () => FingerTarget) {
    this.#target = target
  }

  readonly handlers = {
    onPointerDown: (event: FingerEvent) => {
      if (event.button !== 0) return
      if (event.isPrimary) this.#begin(event)
      this.#down.add(event.pointerId)
      // A second finger doesn't change a drag that has begun.
      if (this.#gesture?.axis === null && this.#down.size > 1) {
        this.#gesture.hasMoreFingers = true
        this.#held.end()
      }
    },
    onPointerMove: (event: FingerEvent) => {
      const gesture = this.#gesture
      if (gesture?.id !== event.pointerId || gesture.hasMoreFingers) return
      this.#held.move(event)
      const [x, y] = [event.clientX - gesture.x, event.clientY - gesture.y]
      if (!gesture.axis) {
        if (Math.hypot(x, y) < slop) return
        gesture.axis = Math.abs(x) > Math.abs(y) ? 'x' : 'y'
        gesture.drag = this.#target().drag(gesture.axis, gesture.from)
        event.currentTarget.setPointerCapture(event.pointerId)
      }
      const way = gesture.axis === 'x' ? x : y
      gesture.steps.push({ at: event.timeStamp, way })
      gesture.drag?.move?.(way)
    },
    onPointerUp: (event: FingerEvent) => {
      this.#down.delete(event.pointerId)
      const gesture = this.#gesture
      if (!gesture) return
      this.#held.end()
      if (gesture.axis && gesture.id === event.pointerId) {
        this.#gesture = null
        gesture.drag?.end(gesture.steps.at(-1)!.way, speedOf(gesture.steps, event.timeStamp))
      } else if (this.#down.size === 0) {
        this.#gesture = null
        if (gesture.hasMoreFingers) this.#target().twoFingers?.()
        else this.#tap(gesture.from)
      }
    },
    onPointerCancel: (event: FingerEvent) => {
      this.#down.delete(event.pointerId)
      if (this.#gesture?.id === event.pointerId) this.#drop()
    },
  }

  /** Cancels a tap or hold that is still waiting, since the element is gone. */
  forget() {
    clearTimeout(this.#firstTap)
    this.#held.end()
  }

  #begin(event: FingerEvent) {
    const { pointerId: id, clientX: x, clientY: y, currentTarget } = event
    this.#drop()
    this.#down.clear()
    const { left, width, height } = currentTarget.getBoundingClientRect()
    const from = { across: (x - left) / width, width, height }
    this.#gesture = { id, from, x, y, axis: null, drag: null, steps: [], hasMoreFingers: false }
    if (!this.#target().hold) return
    this.#held.begin(event, () => {
      this.#drop()
      this.#target().hold?.()
    })
  }

  #drop() {
    this.#held.end()
    this.#gesture?.drag?.cancel?.()
    this.#gesture = null
  }

  #tap(at: FingerPlace) {
    const target = this.#target()
    const isSecond = this.#firstTap !== undefined
    clearTimeout(this.#firstTap)
    this.#firstTap = undefined
    if (!target.doubleTap) return target.tap?.()
    if (isSecond) return target.doubleTap(at)
    this.#firstTap = setTimeout(() => {
      this.#firstTap = undefined
      this.#target().tap?.()
    }, secondTapMs)
  }
}

/** The speed of a finger when it left, in pixels a second. 0 when it rested before. */
function speedOf(steps: Gesture['steps'], now: number): number {
  const last = steps.filter(({ at }) => now - at <= speedMs)
  const [first, end] = [last[0], last.at(-1)]
  return first && end && end.at > first.at ? ((end.way - first.way) / (end.at - first.at)) * 1000 : 0
}

/** The direction of a swipe: 1 to the right or down, -1 to the left or up, 0 when it was too short and too slow. */
export function swipeOf(way: number, speed: number): number {
  if (Math.abs(way) >= 48) return Math.sign(way)
  return Math.abs(speed) >= 600 ? Math.sign(speed) : 0
}

/** Gives the event handlers for an element on which fingers do something. */
export function useFingers(target: FingerTarget) {
  const latest = useRef(target)
  useLayoutEffect(() => {
    latest.current = target
  })
  const [fingers] = useState(() => new Fingers(() => latest.current))
  useLayoutEffect(() => () => fingers.forget(), [fingers])
  // Keeps the browser from opening a menu of its own under a resting finger.
  return { ...fingers.handlers, onContextMenu: (event: { preventDefault(): void }) => event.preventDefault() }
}
