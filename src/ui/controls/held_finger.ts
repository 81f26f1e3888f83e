import { afterNextFrame } from '../motion/frames.ts'

let isHeld = false

/** Whether the click comes from a finger that was held. Keys and other programs click without one, and count no clicks. */
export const isFromHeldFinger = ({ detail }: { detail: number }) => detail > 0 && isHeld

if (typeof window !== 'undefined') window.addEventListener('pointerdown', () => (isHeld = false), { capture: true })

type FingerAt = Readonly<Record<'clientX' | 'clientY', number>>

const holdMs = 500
/** A resting finger trembles so far. */
const tremble = 2
/** One that has gone further swipes, also when it rests then. */
const swipe = 10

/** Waits for a finger to rest for half a second. One that is on its way doesn't, however slow it is. */
export class HeldFinger {
  #callOff = () => {}
  #held: (() => void) | null = null
  #from: FingerAt = { clientX: 0, clientY: 0 }
  #at = this.#from

  /** What a finger does by being held is all that it does: its click chooses nothing, whatever has come up under it. */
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
      // A busy page hears only with the next frame where the finger is by now.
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
