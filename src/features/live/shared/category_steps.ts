import { afterNextFrame } from '../../../ui/motion/frames.ts'

/** Steps that follow one another faster belong to a held key. */
const restMs = 120

/** Shows a category once the highlight is on it; a held key passes many by, and only the one where it rests is shown. */
export class CategorySteps {
  readonly #show: (key: string) => void
  #lastAt = -Infinity
  #callOff = () => {}
  #waiting: string | null = null

  constructor(show: (key: string) => void) {
    this.#show = show
  }

  moveTo(key: string) {
    this.#callOff()
    this.#waiting = key
    const now = performance.now()
    const isHeld = now - this.#lastAt < restMs
    this.#lastAt = now
    if (isHeld) {
      const timer = setTimeout(() => this.finish(), restMs)
      this.#callOff = () => clearTimeout(timer)
    } else this.#callOff = afterNextFrame(() => this.finish())
  }

  finish() {
    this.#callOff()
    const key = this.#waiting
    this.#waiting = null
    if (key === null) return
    this.#show(key)
    // On a slow device that takes so long that a held key seems to have rested.
    afterNextFrame(() => (this.#lastAt = performance.now()))
  }
}
