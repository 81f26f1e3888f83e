import { afterNextFrame } from '../../../ui/motion/frames.ts'

/** Steps of the focus that follow each other faster than this come from a held key. */
const restMs = 120

/** Shows the category that has the focus. While a held key passes several, only the last one is shown. */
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
    // Measures the pause from the next frame on: a slow device takes so long to show a category that a held key would
    // seem to rest.
    afterNextFrame(() => (this.#lastAt = performance.now()))
  }
}
