import { createContext } from 'react'
import { tileAxis } from './item_axis.ts'

/** From where a tile begins to where it ends, counted from the start of its row. */
export interface TilePlace {
  readonly start: number
  readonly end: number
}

const leastInView = 80
const spaceBefore = 120

/** How far a list's rows are scrolled sideways, and where the user is: rows above and below are entered there. */
export class RowsAcross {
  #cursor = 0
  #scrolled = 0
  #width = 0
  #viewport: HTMLElement | null = null

  resize(width: number) {
    this.#width = width
  }

  scrolled(viewport: HTMLElement) {
    this.#viewport = viewport
    this.#scrolled = tileAxis.scrolled(viewport)
  }

  /** A long tile that holds the place already leaves it: passing it, the user comes out where they went in. */
  moveTo({ start, end }: TilePlace) {
    if (this.#cursor < start || this.#cursor >= end) this.#cursor = start
  }

  nearest(places: readonly TilePlace[]): number {
    const away = places.map(({ start, end }) => Math.max(start - this.#cursor, this.#cursor - end + 1, 0))
    return away.indexOf(Math.min(...away))
  }

  reveal({ start, end }: TilePlace) {
    const inView = Math.min(end, this.#scrolled + this.#width) - Math.max(start, this.#scrolled)
    if (!this.#viewport || inView >= Math.min(end - start, leastInView)) return
    tileAxis.scrollTo(this.#viewport, Math.max(0, start - spaceBefore))
  }
}

export const AcrossContext = createContext<RowsAcross | null>(null)
