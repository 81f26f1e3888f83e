import { isRightToLeft } from '../focus/focus_zone.ts'

/** What differs between a list of rows and a strip of tiles side by side. Positions count from where reading starts. */
export interface ItemAxis {
  readonly scrollerOf: (content: HTMLElement) => HTMLElement
  readonly scrolled: (scroller: HTMLElement) => number
  readonly scrollTo: (scroller: HTMLElement, place: number) => void
  readonly room: (scroller: HTMLElement) => number
  /** How much of the scroller's end is covered, such as by a phone's navigation bar. */
  readonly covered: (scroller: HTMLElement) => number
  /** Where the items begin inside the scroller's content. */
  readonly startOf: (content: HTMLElement, scroller: HTMLElement) => number
  readonly sizeOf: (element: HTMLElement) => number
  readonly sizeIn: (box: ResizeObserverSize) => number
  /** The scroll position that brings an item into view. */
  readonly restFor: (item: ItemPlace) => number
  readonly translate: (distance: number) => string
  readonly marginStart: 'marginBlockStart' | 'marginInlineStart'
  readonly paddingEnd: 'paddingBlockEnd' | 'paddingInlineEnd'
}

interface ItemPlace {
  /** Where the item begins inside the scroller's content. `start` is where the first item begins. */
  readonly place: number
  readonly start: number
  readonly size: number
  readonly room: number
  readonly scrolled: number
}

export const rowAxis: ItemAxis = {
  scrollerOf(content) {
    let outer = content.parentElement
    while (outer && !/auto|scroll/.test(getComputedStyle(outer).overflowY)) outer = outer.parentElement
    return outer ?? document.documentElement
  },
  scrolled: (scroller) => scroller.scrollTop,
  scrollTo: (scroller, place) => (scroller.scrollTop = place),
  room: (scroller) => scroller.clientHeight,
  covered: (scroller) => Number.parseFloat(getComputedStyle(scroller).scrollPaddingBlockEnd) || 0,
  startOf: (content, scroller) => topOf(content) - topOf(scroller),
  sizeOf: (element) => element.offsetHeight,
  sizeIn: (box) => box.blockSize,
  // Scrolls so that the item begins a third down the screen, with its end in view. If the top of the page already has
  // the whole item in view, the page goes to its top.
  restFor: ({ place, size, room }) => (place + size <= room ? 0 : place - Math.max(0, Math.min(room / 3, room - size))),
  translate: (distance) => `translateY(${distance}px)`,
  marginStart: 'marginBlockStart',
  paddingEnd: 'paddingBlockEnd',
}

export const tileAxis: ItemAxis = {
  scrollerOf: (content) => content.parentElement!,
  // In right-to-left languages `scrollLeft` counts down from 0.
  scrolled: (scroller) => Math.abs(scroller.scrollLeft),
  scrollTo: (scroller, place) => (scroller.scrollLeft = isRightToLeft() ? -place : place),
  room: (scroller) => scroller.clientWidth,
  covered: () => 0,
  startOf: (content, scroller) =>
    isRightToLeft() ? scroller.clientWidth - content.offsetLeft - content.offsetWidth : content.offsetLeft,
  sizeOf: (element) => element.offsetWidth,
  sizeIn: (box) => box.inlineSize,
  // Scrolls no further than it must, with a part of the next tile in view.
  restFor: ({ place, start, size, room, scrolled }) =>
    Math.min(place - start, Math.max(scrolled, place + size * 1.5 + start - room)),
  translate: (distance) => `translateX(${isRightToLeft() ? -distance : distance}px)`,
  marginStart: 'marginInlineStart',
  paddingEnd: 'paddingInlineEnd',
}

/** The element's top on the page as it was laid out, whatever scrolling and animations do to it. */
function topOf(element: HTMLElement): number {
  let top = 0
  for (let one: Element | null = element; one instanceof HTMLElement; one = one.offsetParent) top += one.offsetTop
  return top
}
