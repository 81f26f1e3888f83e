import { startTransition } from 'react'
import { flushSync } from 'react-dom'
import { focusTree, type FocusNode } from '../focus/focus_tree.ts'
import { afterNextFrame } from '../motion/frames.ts'
import { reducedMotion, standardMotion } from '../motion/motion.ts'
import { focusedAmong } from './focused_among.ts'
import type { ItemAxis } from './item_axis.ts'

interface WindowConfig {
  readonly content: HTMLElement
  readonly itemKeys: readonly string[]
  readonly gap: number
  /** The size of each item. Without it, items are measured. */
  readonly size?: number
  /** The focus node around the items. */
  readonly parent: FocusNode | null
  readonly show: (shown: readonly number[]) => void
}

type Draw = (show: () => void) => void
/**
 * Draws changes that are made in a layout effect. React draws those within the same frame anyway, and doesn't allow
 * `flushSync` there.
 */
const drawnByEffect: Draw = (show) => show()

/**
 * Decides which items of long content exist: those in view, the next ones on the way, and the focused one. They stand
 * in the normal flow of the page, with as much space before them as the missing items would take, so that nothing
 * overlaps when something grows. An item that has left the page counts with the size that it had; one that was never
 * there counts with the size of the item measured last. So a key press needs no measuring.
 */
export class ItemWindow {
  readonly #axis: ItemAxis
  #config: WindowConfig | null = null
  #scroller: HTMLElement | null = null
  readonly #sizes = new Map<string, number>()
  #usualSize = 0
  /** True when `begin` was told the size of all items. The first frame then needs no measuring. */
  #isExpected = false
  /** Where each item begins. The last number is where one more item would begin. */
  #places: readonly number[] = [0]
  #asked: readonly number[] = [0]
  /** The items that are on the page. `#asked`, what React was told to draw, may be ahead. */
  #drawn: readonly number[] = []
  #elements: readonly HTMLElement[] = []
  #observer: ResizeObserver | null = null
  #scrolled = 0
  /** Whether the user last moved towards the start. The next items are drawn on that side. */
  #goesBack = false
  #room = 0
  #covered = 0
  /** Where the items begin inside the scroller's content. */
  #start = 0
  /** Calls off the drawing that waits for the next frame. */
  #callOff: (() => void) | null = null
  #gliding: Animation | null = null
  #glidesFrom = 0

  constructor(axis: ItemAxis) {
    this.#axis = axis
  }

  /** Chooses what to draw first: a single item to measure, or all that there is room for if their size is known. */
  begin(count: number, expected?: { size: number; gap: number; start: number; room: number }): readonly number[] {
    if (expected) {
      const { size, gap, start, room } = expected
      this.#isExpected = true
      this.#usualSize = size
      this.#start = start
      this.#room = room
      this.#asked = range(0, Math.ceil((room - start) / (size + gap)), count)
    }
    return this.#asked
  }

  /** Brings the item into view, and builds it. */
  reveal(index: number) {
    if (!this.#scroller || index < 0 || index >= this.#places.length - 1) return
    const before = this.#scrolled
    this.#rest(index)
    this.#head(before)
    this.#glide(this.#scrolled - before, this.#places[index + 1]! - this.#places[index]!)
    // React may still be drawing items in the background that were chosen before this key press. This item may not be
    // among them.
    if (!this.#drawn.includes(index) || !this.#asked.includes(index))
      flushSync(() => this.#show(inOrder([...this.#drawn, index])))
  }

  /**
   * Scrolls to the item at once, without an animation. Called in a layout effect, so that content which comes back
   * looks as the user left it.
   */
  startAt(index: number) {
    if (index <= 0 || index >= this.#places.length - 1) return
    this.#rest(index)
    this.#update(drawnByEffect)
  }

  /** Scrolls to the start at once, after all items have been replaced by others. */
  backToStart() {
    if (this.#scrolled === 0) return
    this.#scrollTo(0)
    for (const part of this.#scroller!.children) (part as HTMLElement).style.willChange = ''
    this.#update(drawnByEffect)
  }

  #head(scrolledBefore: number) {
    if (this.#scrolled !== scrolledBefore) this.#goesBack = this.#scrolled < scrolledBefore
  }

  #rest(index: number) {
    const place = this.#start + this.#places[index]!
    const size = this.#places[index + 1]! - this.#places[index]!
    const room = this.#room - this.#covered
    this.#scrollTo(this.#axis.restFor({ place, size, start: this.#start, room, scrolled: this.#scrolled }))
  }

  /** The space between the end of an item and the end of what is in view. */
  roomAfter(index: number): number {
    return this.#scrolled + this.#room - this.#start - this.#places[index + 1]! + this.#config!.gap
  }

  /** Called after React has drawn these items, each in its element. */
  drawn(config: WindowConfig, shown: readonly number[], elements: readonly HTMLElement[]) {
    const before = this.#config
    if (config.size === undefined) {
      for (const element of this.#elements) if (!elements.includes(element)) this.#observer?.unobserve(element)
      elements.forEach((element, at) => {
        const old = this.#drawn[this.#elements.indexOf(element)]
        // Observing an element again reports the size of its new item, even if that is the same.
        if (old === undefined || before!.itemKeys[old] !== config.itemKeys[shown[at]!]) this.#observer?.observe(element)
      })
    }
    const anchor = this.#anchor()
    this.#config = config
    this.#drawn = shown
    this.#elements = elements
    if (before?.itemKeys === config.itemKeys && before.gap === config.gap && before.size === config.size)
      return this.#space()
    this.#arrange(anchor)
    this.#update(drawnByEffect)
  }

  follow(content: HTMLElement) {
    const scroller = this.#axis.scrollerOf(content)
    this.#scroller = scroller
    const onScroll = () => {
      const before = this.#scrolled
      this.#scrolled = this.#axis.scrolled(scroller)
      this.#head(before)
      this.#update()
    }
    const observer = new ResizeObserver((entries) => this.#resized(entries))
    this.#observer = observer
    // Also observes what stands before the items, which may grow and push them on.
    const measured = this.#config!.size === undefined ? this.#elements : []
    for (const element of new Set([scroller, content, ...scroller.children, ...measured])) observer.observe(element)
    scroller.addEventListener('scroll', onScroll, { passive: true })
    if (!this.#isExpected) {
      this.#measure()
      const first = this.#elements[0]
      if (this.#usualSize === 0 && first) this.#usualSize = this.#axis.sizeOf(first)
      this.#arrange(null)
      this.#update(drawnByEffect)
    }
    this.#isExpected = false
    return () => {
      this.#callOff?.()
      observer.disconnect()
      this.#observer = null
      scroller.removeEventListener('scroll', onScroll)
    }
  }

  #measure() {
    const { content } = this.#config!
    this.#scrolled = this.#axis.scrolled(this.#scroller!)
    this.#room = this.#axis.room(this.#scroller!)
    this.#covered = this.#axis.covered(this.#scroller!)
    this.#start = this.#axis.startOf(content, this.#scroller!)
  }

  #resized(entries: readonly ResizeObserverEntry[]) {
    // On a hidden page all sizes are 0.
    if (this.#scroller!.offsetHeight === 0) return
    const anchor = this.#anchor()
    const start = this.#start
    const focused = this.#focused()
    let isArranged = true
    let hasFocusedGrown = false
    for (const { target, borderBoxSize } of entries) {
      const at = this.#elements.indexOf(target as HTMLElement)
      if (at < 0) continue
      const index = this.#drawn[at]!
      const size = this.#axis.sizeIn(borderBoxSize[0]!)
      if (size > 0) this.#usualSize = size
      this.#sizes.set(this.#config!.itemKeys[index]!, size)
      const grownBy = size - (this.#places[index + 1]! - this.#places[index]! - this.#config!.gap)
      if (Math.abs(grownBy) > 0.1) isArranged = false
      if (index === focused && grownBy > 0.1) hasFocusedGrown = true
    }
    if (entries.some(({ target }) => !this.#elements.includes(target as HTMLElement))) this.#measure()
    if (!isArranged || this.#start !== start) this.#arrange(anchor)
    // Brings a focused item that has grown back into view, but never moves a page that a finger scrolls.
    if (hasFocusedGrown && focusTree.highlightMode !== 'touch' && this.roomAfter(focused) < 0) this.#rest(focused)
    this.#update()
  }

  /**
   * Finds the item that must not move on the screen when something before it changes: the focused item, or else the
   * first one in view. At the top of the page only a focused item is kept in place, since new content there may push
   * the others down.
   */
  #anchor(): Anchor | null {
    if (!this.#config) return null
    const [first, last] = this.#inView()
    const focused = this.#focused()
    const index = focused >= first && focused <= last ? focused : this.#scrolled > this.#start ? first : -1
    return index < 0 ? null : { key: this.#config.itemKeys[index]!, place: this.#places[index]! }
  }

  #arrange(anchor: Anchor | null) {
    const { itemKeys, gap, size } = this.#config!
    let end = 0
    this.#places = [0, ...itemKeys.map((key) => (end += (size ?? this.#sizes.get(key) ?? this.#usualSize) + gap))]
    this.#space()
    const index = anchor ? itemKeys.indexOf(anchor.key) : -1
    if (index < 0) return
    if (this.#scrolled > 0) this.#scrollTo(this.#scrolled + this.#places[index]! - anchor!.place)
    // At the top of the page, new content may push the items down, but the focused item has to stay in view.
    else this.#rest(index)
  }

  #space() {
    const { content, gap } = this.#config!
    const { marginStart, paddingEnd } = this.#axis
    let end = -gap
    this.#elements.forEach((element, at) => {
      const index = this.#drawn[at]!
      const missing = this.#places[index]! - gap - end
      // Elements right behind one another have no style of their own, so that the browser computes one style for all of
      // them.
      if (missing > 0.01 || element.style.length > 0) element.style[marginStart] = missing > 0.01 ? `${missing}px` : ''
      end = this.#places[index + 1]! - gap
    })
    content.style[paddingEnd] = `${Math.max(0, this.#places.at(-1)! - gap - end)}px`
  }

  #scrollTo(place: number) {
    if (Math.abs(Math.max(0, place) - this.#scrolled) < 1) return
    this.#axis.scrollTo(this.#scroller!, Math.max(0, place))
    this.#scrolled = this.#axis.scrolled(this.#scroller!)
  }

  /** Animates a scroll that has already happened: the content glides to its new position, also while a key is held. */
  #glide(distance: number, most: number) {
    if (distance === 0) return
    const parts = [...this.#scroller!.children] as HTMLElement[]
    // Keeps the content in a layer even after the animation. Otherwise each further key press would paint everything in
    // view again, twice.
    for (const { style } of parts) style.willChange = 'transform'
    if ('lowTier' in document.documentElement.dataset || reducedMotion()) return
    const left = this.#gliding ? 1 - (this.#gliding.effect!.getComputedTiming().progress ?? 1) : 0
    const from = Math.max(-most, Math.min(most, distance + this.#glidesFrom * left))
    this.#glidesFrom = from
    for (const part of parts)
      this.#gliding = part.animate(
        { transform: [this.#axis.translate(from), 'none'] },
        { duration: 220, easing: standardMotion.emphasisedCurve },
      )
  }

  /** The first and the last item in view. If none is, the nearest item is both. */
  #inView(): [number, number] {
    const top = this.#scrolled - this.#start
    return [this.#indexAt(top), this.#indexAt(top + this.#room)]
  }

  #indexAt(place: number): number {
    let low = 0
    let high = this.#places.length - 2
    while (low < high) {
      const middle = Math.ceil((low + high) / 2)
      if (this.#places[middle]! <= place) low = middle
      else high = middle - 1
    }
    return low
  }

  #focused(): number {
    return this.#drawn[focusedAmong(this.#elements, this.#config!.parent)] ?? -1
  }

  #update(draw: Draw = flushSync) {
    this.#callOff?.()
    this.#callOff = null
    const [first, last] = this.#inView()
    // Asks for the wanted items only when they are drawn: the focus may have moved on by then, since keys don't wait
    // for frames.
    const show = () => this.#show(this.#wanted())
    // Items that are still out of sight are drawn after the frame that the user waits for.
    if (!range(first, last, this.#places.length - 1).every((index) => this.#drawn.includes(index))) draw(show)
    else if (!this.#around(1).every((index) => this.#drawn.includes(index) && this.#asked.includes(index)))
      this.#callOff = afterNextFrame(() => startTransition(show))
  }

  /**
   * The items in view and those that the next `steps` key presses lead to. While a finger scrolls, also the items that
   * it has passed: it may turn back before the page can follow.
   */
  #around(steps: number): readonly number[] {
    const count = this.#places.length - 1
    const [first, last] = this.#inView()
    const step = Math.max(...range(first, last, count).map((index) => this.#places[index + 1]! - this.#places[index]!))
    const top = this.#scrolled - this.#start
    const back = focusTree.highlightMode === 'touch' ? 1 : 0
    const [before, behind] = this.#goesBack ? [steps, back] : [back, steps]
    return range(this.#indexAt(top - before * step), this.#indexAt(top + this.#room + behind * step), count)
  }

  #wanted(): readonly number[] {
    const count = this.#places.length - 1
    // Draws ahead for two key presses at once: an extra frame after each press would cost as much as one more item.
    const wanted = this.#around(2)
    // The focused item stays on the page however far a finger scrolls, since its focus node needs an element.
    const focused = this.#focused()
    return inOrder(focused >= 0 && focused < count ? [...wanted, focused] : wanted)
  }

  #show(shown: readonly number[]) {
    if (this.#isShown(shown)) return
    this.#asked = shown
    this.#config!.show(shown)
  }

  /**
   * Whether exactly these items are on the page. Items that React is still to draw don't count: they may be needed
   * sooner now.
   */
  #isShown(shown: readonly number[]): boolean {
    const asked = this.#asked
    return this.#drawn === asked && shown.length === asked.length && shown.every((index, i) => index === asked[i])
  }
}

interface Anchor {
  readonly key: string
  readonly place: number
}

const inOrder = (indexes: readonly number[]) => [...new Set(indexes)].sort((a, b) => a - b)

function range(first: number, last: number, count: number): number[] {
  const from = Math.max(0, first)
  return Array.from({ length: Math.max(0, Math.min(last, count - 1) - from + 1) }, (_, i) => from + i)
}
