import { createContext } from 'react'
import { tileAxis } from './item_axis.ts'

/** From where a tile begins to where it ends, counted from the start of its row, or from the rows' `origin`. */
export interface TilePlace {
  readonly start: number
  readonly end: number
}

export interface AcrossSizes {
  /** The place at which the rows begin. When it moves, what is in view stays where it is. */
  readonly origin?: number
  /** How long a unit of the rows is, such as a minute. When it changes, as on a turned phone, places change with it. */
  readonly unitWidth?: number
  /** What may be brought into view, and where it begins; without it, all. A finger may get further. */
  readonly range?: TilePlace
  /** How much of the list's width a column covers that stays at its start. */
  readonly columnWidth?: number
}

const leastInView = 80
const spaceBefore = 120

/** How far a list's rows are scrolled sideways, and where the user is: rows above and below are entered there. */
export class RowsAcross {
  /** The place in the row by which rows above and below are entered. */
  cursor = 0
  /** After the user has scrolled sideways. */
  onScrolled: ((forward: boolean) => void) | null = null
  #scrolled = 0
  #width = 0
  #viewport: HTMLElement | null = null
  #sizes: AcrossSizes = {}

  /** Before the frame in which the rows change. */
  configure(viewport: HTMLElement, sizes: AcrossSizes) {
    const { origin = 0, range, unitWidth = 1 } = sizes
    const growth = unitWidth / (this.#sizes.unitWidth ?? unitWidth)
    this.cursor *= growth
    this.#scrolled *= growth
    const isNew = this.#viewport !== viewport
    const hasMoved = origin !== (this.#sizes.origin ?? 0)
    this.#sizes = sizes
    this.#viewport = viewport
    if (isNew) this.#width = viewport.clientWidth
    if (isNew) this.#moveTo(range?.start ?? origin)
    else if (hasMoved) this.#moveTo(this.#scrolled)
  }

  resize(width: number) {
    this.#width = width
  }

  scrolled(viewport: HTMLElement) {
    const place = (this.#sizes.origin ?? 0) + tileAxis.scrolled(viewport)
    // Where it was brought, but for what Chromium rounds.
    if (Math.abs(place - this.#scrolled) < 1) return
    const forward = place > this.#scrolled
    this.#scrolled = place
    this.onScrolled?.(forward)
  }

  get inView(): TilePlace {
    return { start: this.#scrolled, end: this.#scrolled + this.#room }
  }

  /** A long tile that holds the place already leaves it: passing it, the user comes out where they went in. */
  moveTo({ start, end }: TilePlace) {
    if (this.cursor < start || this.cursor >= end) this.cursor = start
  }

  nearest(places: readonly TilePlace[]): number {
    const away = places.map(({ start, end }) => Math.max(start - this.cursor, this.cursor - end + 1, 0))
    return away.indexOf(Math.min(...away))
  }

  reveal({ start, end }: TilePlace) {
    const { inView } = this
    const shown = Math.min(end, inView.end) - Math.max(start, inView.start)
    if (shown < Math.min(end - start, leastInView)) this.scrollTo(start - spaceBefore)
  }

  /** As far as the rows may be scrolled. */
  scrollTo(place: number) {
    this.#moveTo(this.#within(place))
  }

  /** After what may be in view has changed. */
  backIntoRange() {
    this.scrollTo(this.#scrolled)
  }

  get #room() {
    return this.#width - (this.#sizes.columnWidth ?? 0)
  }

  #within(place: number) {
    const { origin = 0, range } = this.#sizes
    return Math.max(range?.start ?? origin, Math.min(place, (range?.end ?? Infinity) - this.#room))
  }

  #moveTo(place: number) {
    if (!this.#viewport) return
    this.#scrolled = place
    tileAxis.scrollTo(this.#viewport, place - (this.#sizes.origin ?? 0))
  }
}

export const AcrossContext = createContext<RowsAcross | null>(null)
