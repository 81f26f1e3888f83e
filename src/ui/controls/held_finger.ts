import { afterNextFrame } from '../motion/frames.ts'

let isHeld = false

/**
 * Whether the click ends a touch that was held. It is false for clicks made by keys or by other programs, whose
 * `detail` is 0.
 */
export const isFromHeldFinger = ({ detail }: { detail: number }) => detail > 0 && isHeld

if (typeof window !== 'undefined') window.addEventListener('pointerdown', () => (isHeld = false), { capture: true })

type FingerAt = Readonly<Record<'clientX' | 'clientY', number>>

const holdMs = 500
/** How far a resting finger may tremble, in pixels. */
const tremble = 2
/** A finger that has moved this far, in pixels, is swiping, even if it rests afterwards. */
const swipe = 10

/** Waits for a finger to rest for half a second. A finger that keeps moving doesn't rest, however slow it is. */
export class HeldFinger {
  #callOff = () => {}
  #held: (() => void) | null = null
  #from: FingerAt = { clientX: 0, clientY: 0 }
  #at = this.#from

  /**
   * Calls `held` once the finger has rested. The click that follows is ignored then, whatever has appeared under the
   * finger.
   */
  begin(event: FingerAt, held: () => void) {
    this.#from = event
    this.#held = () => {
      isHeld = true
      held()
    }
    this.#rest(event)
  }

  move(event: FingerAt) {
    if (!this.#held) return
    if (wayBetween(this.#from, event) >= swipe) this.end()
    else if (wayBetween(this.#at, event) > tremble) this.#rest(event)
  }

  readonly end = () => {
    this.#callOff()
    this.#held = null
  }

  #rest({ clientX, clientY }: FingerAt) {
    this.#at = { clientX, clientY }
    this.#callOff()
    const timer = setTimeout(() => {
      // Waits for one more frame: if the finger has moved, a busy page learns of it only then.
      this.#callOff = afterNextFrame(() => {
        const held = this.#held
        this.end()
        held?.()
      })
    }, holdMs)
    this.#callOff = () => clearTimeout(timer)
  }
}

const wayBetween = (a: FingerAt, b: FingerAt) => Math.hypot(b.clientX - a.clientX, b.clientY - a.clientY)
