import { createContext } from 'react'
import { tileAxis } from './item_axis.ts'

/** Where a tile begins and ends. The row itself begins at the `origin` in `AcrossSizes`, by default 0. */
export interface TilePlace {
  readonly start: number
  readonly end: number
}

export interface AcrossSizes {
  /** The position at which the rows begin. When it changes, what is in view stays where it is. */
  readonly origin?: number
  /**
   * How wide a unit of the rows is, such as a minute. When it changes, as on a turned phone, positions change with it.
   */
  readonly unitWidth?: number
  /**
   * The part of the rows that the program scrolls within; by default everything. The list first shows the start of this
   * part. A finger may scroll further.
   */
  readonly range?: TilePlace
  /** The width of the column that stays in view at the start of the list. */
  readonly columnWidth?: number
}

const leastInView = 80
const spaceBefore = 120

/** Keeps how far a list's rows are scrolled sideways, and at which position Up and Down enter the next row. */
export class RowsAcross {
  /** The position at which Up and Down enter the next row. */
  cursor = 0
  /** Called after the user has scrolled sideways. */
  onScrolled: ((forward: boolean) => void) | null = null
  #scrolled = 0
  #width = 0
  #viewport: HTMLElement | null = null
  #sizes: AcrossSizes = {}

  /** Takes new sizes. To be called before the frame in which the rows change. */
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
    // A difference below one pixel isn't the user's scrolling: Chromium rounds the position that the program has set.
    if (Math.abs(place - this.#scrolled) < 1) return
    const forward = place > this.#scrolled
    this.#scrolled = place
    this.onScrolled?.(forward)
  }

  get inView(): TilePlace {
    return { start: this.#scrolled, end: this.#scrolled + this.#room }
  }

  /**
   * Moves the cursor to the start of a tile, unless the tile contains it already: after passing a long tile by Up or
   * Down, the user comes out where he went in.
   */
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

  /** Scrolls sideways, but only within `range`. */
  scrollTo(place: number) {
    this.#moveTo(this.#within(place))
  }

  /** Scrolls back into `range`, after that has changed. */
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
