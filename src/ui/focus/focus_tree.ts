import { afterNextFrame } from '../motion/frames.ts'
import { finishMoves } from '../motion/motion.ts'
import { keyPressOf, type KeyHandler, type KeyPress } from './keys.ts'

/**
 * Something that can have the focus. Nodes live outside React: the focused element gets `data-focused` at once, without
 * a screen being rendered again. A node keeps its identity while its element comes and goes (a covered page, a list row
 * that scrolled away).
 */
export class FocusNode {
  readonly label: string
  element: HTMLElement | null = null
  parent: FocusNode | null = null
  readonly children = new Set<FocusNode>()
  /** False for disabled items, and for regions that only hand keys on. */
  canRequestFocus: boolean
  /** True for a node that an arrow key passes over when it looks for the nearest item. */
  skipTraversal: boolean
  /**
   * Marks the button that closes the page. It gets the focus last, or an OK pressed while the page is loading would
   * close it.
   */
  isWayOut = false
  onKey: KeyHandler | null = null
  /** True for a page, sheet or dialog: arrows don't leave it, and it remembers which of its nodes had the focus. */
  readonly isScope: boolean
  lastFocused: FocusNode | null = null
  /** Where the focus begins in this scope: the node with `autofocus`. */
  start: FocusNode | null = null
  /**
   * Set by a focus zone: focuses the item that the zone chooses when the focus comes without a target. Returns `false`
   * if there is none.
   */
  enter: (() => boolean) | null = null
  /**
   * Set by a focus zone: when its focused item has disappeared, an arrow leads to what stood beside that item. Returns
   * `false` if none has disappeared.
   */
  stepFromGap: KeyHandler | null = null
  readonly #listeners = new Set<(hasFocus: boolean) => void>()

  constructor(label: string, { canRequestFocus = true, skipTraversal = false, isScope = false } = {}) {
    this.label = label
    this.canRequestFocus = canRequestFocus
    this.skipTraversal = skipTraversal
    this.isScope = isScope
  }

  get isAttached() {
    return this.element !== null
  }

  get isFocusable() {
    return this.element !== null && this.canRequestFocus && !this.isScope
  }

  /** Whether this node or one inside it has the focus. */
  get hasFocus(): boolean {
    return focusTree.isOnPath(this)
  }

  attach(element: HTMLElement, parent: FocusNode | null) {
    if (this.element !== element) {
      this.element?.removeAttribute('data-focused')
      this.element = element
    }
    if (this.parent !== parent) {
      this.parent?.children.delete(this)
      this.parent = parent
    }
    parent?.children.add(this)
    if (focusTree.primary === this) focusTree.mark(this)
    else focusTree.settleLater()
  }

  detach() {
    this.element?.removeAttribute('data-focused')
    this.element = null
    this.parent?.children.delete(this)
    focusTree.nodeDetached(this)
  }

  requestFocus(): boolean {
    return focusTree.focus(this)
  }

  /** Sends this node's keys to the handler, until the returned function is called. */
  handleKeys(handler: KeyHandler): () => void {
    this.onKey = handler
    return () => {
      if (this.onKey === handler) this.onKey = null
    }
  }

  /** Tells when the focus comes to this node or inside it, and when it leaves. */
  listen(listener: (hasFocus: boolean) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  tell(hasFocus: boolean) {
    for (const listener of this.#listeners) listener(hasFocus)
  }

  get scope(): FocusNode | null {
    for (let node = this.parent; node; node = node.parent) if (node.isScope) return node
    return null
  }
}

/** How long a page may take to load before the button that closes it gets the focus. */
const patienceMs = 700

/**
 * `traditional` shows the focus, for keys; `touch` hides it, since a finger doesn't need it. Televisions always show
 * it.
 */
export type HighlightMode = 'traditional' | 'touch'

class FocusTree {
  primary: FocusNode | null = null
  #highlightMode: HighlightMode = 'traditional'
  #alwaysHighlight = false
  #root: HTMLElement | null = null
  #front: FocusNode | null = null
  /** The node that got the focus only because it came first. A list with `autofocus` takes over when it has loaded. */
  #makeshift: FocusNode | null = null
  /** The focused item that disappeared while the user tapped. Until the next key press, nothing else gets the focus. */
  #leftByFinger: FocusNode | null = null
  #settling = false
  #waiting: ReturnType<typeof setTimeout> | undefined
  #repeatedThisFrame = false
  /**
   * Arrow keys pressed while the page in front had nothing to focus yet. They are handled once an item has the focus.
   */
  #early: string[] = []
  #lastId = 0
  /** Gets each key before the focused item does. Set by the on-screen keyboard while it is open. */
  keyGrab: KeyHandler | null = null
  /** Gets the keys that no node has used, such as Back. */
  unhandledKey: KeyHandler | null = null

  /** Listens for keys and touches. The element keeps the browser's own focus, except while a text field has it. */
  start(root: HTMLElement, { alwaysHighlight }: { alwaysHighlight: boolean }) {
    this.#alwaysHighlight = alwaysHighlight
    root.tabIndex = -1
    root.style.outline = 'none'
    root.setAttribute('role', 'application')
    const hidePointer = (isHidden: boolean) => root.toggleAttribute('data-pointer-hidden', isHidden)
    const onKey = (event: KeyboardEvent) => {
      hidePointer(true)
      this.#onKey(event)
    }
    const onPointer = () => {
      this.#setHighlightMode('touch')
      // When the finger leaves, the browser decides what was tapped. Moving elements have to be in place by then.
      finishMoves()
    }
    const listening = new AbortController()
    const { signal } = listening
    window.addEventListener('keydown', onKey, { signal })
    window.addEventListener('keyup', onKey, { signal })
    window.addEventListener('mousemove', () => hidePointer(false), { signal })
    window.addEventListener('pointerdown', onPointer, { capture: true, signal })
    hidePointer(true)
    this.#root = root
    root.focus({ preventScroll: true })
    // On the first page, a text field may have the focus already. It also needs the browser's focus.
    if (this.primary?.element) this.mark(this.primary)
    // A phone that nobody has touched yet is taken to be used by finger.
    this.#highlightMode = alwaysHighlight ? 'traditional' : 'touch'
    this.#showMode()
    return () => {
      listening.abort()
      hidePointer(false)
      this.#root = null
      this.primary = null
    }
  }

  /** The page or popup that takes the keys. */
  get front(): FocusNode | null {
    return this.#front
  }

  get highlightMode(): HighlightMode {
    return this.#highlightMode
  }

  /** Gives the focus to a node. A node behind a popup or another page gets the focus when that closes. */
  focus(node: FocusNode): boolean {
    if (!node.isFocusable) return false
    const before = this.primary
    if (before === node) return true
    const newPath = pathOf(node)
    if (this.#isCovered(newPath)) {
      for (const scope of newPath) if (scope.isScope) scope.lastFocused = node
      return true
    }
    const oldPath = pathOf(before)
    before?.element?.removeAttribute('data-focused')
    this.primary = node
    this.mark(node)
    for (const scope of newPath) if (scope.isScope) scope.lastFocused = node
    for (const one of oldPath) if (!newPath.has(one)) one.tell(false)
    // Stops as soon as a listener moves the focus to another node.
    for (const one of newPath) if (this.primary === node && !oldPath.has(one)) one.tell(true)
    // The early keys wait for the next frame: by then, everything that belongs to the page is there.
    if (this.#early.length > 0) afterNextFrame(() => this.primary !== this.#makeshift && this.#pressEarly())
    return true
  }

  #blur(node: FocusNode) {
    node.element?.removeAttribute('data-focused')
    this.primary = null
    this.#root?.removeAttribute('aria-activedescendant')
    if (isTextField(document.activeElement)) this.#root?.focus({ preventScroll: true })
    for (const one of pathOf(node)) one.tell(false)
  }

  #isCovered(path: Set<FocusNode>): boolean {
    if (!this.#front?.isAttached) return false
    let page = this.#front
    while (page.parent) page = page.parent
    return !path.has(page)
  }

  mark(node: FocusNode) {
    const element = node.element!
    element.setAttribute('data-focused', '')
    element.id ||= `focus-${++this.#lastId}`
    this.#root?.setAttribute('aria-activedescendant', element.id)
    if (isTextField(element)) element.focus({ preventScroll: true })
    else if (document.activeElement !== this.#root && isTextField(document.activeElement))
      this.#root?.focus({ preventScroll: true })
  }

  isOnPath(node: FocusNode) {
    for (let one = this.primary; one; one = one.parent) if (one === node) return true
    return false
  }

  nodeDetached(node: FocusNode) {
    // If a scope inside a page was in front, such as a step of the onboarding, the page itself is in front now.
    if (this.#front === node && node.scope?.isAttached) this.#front = node.scope
    if (this.primary === node) this.settleLater()
  }

  /**
   * Brings a page or popup to the front. Its last focused item gets the focus back. On a new page, `start` gets the
   * focus.
   */
  enterScope(scope: FocusNode) {
    // The scope in front lies inside this page, so the page is in front already.
    if (this.#front !== scope && this.#front?.isAttached && pathOf(this.#front).has(scope)) return
    if (this.#front !== scope) this.#early = []
    this.#front = scope
    if (scope.hasFocus && !this.#isPrimaryLost) return
    if (scope.lastFocused?.isFocusable) return void this.focus(scope.lastFocused)
    // What stands behind the new scope must get no more keys, even if nothing in the scope can take them yet.
    if (this.primary && this.#isCovered(pathOf(this.primary))) this.#blur(this.primary)
    if (scope.start || scope.lastFocused) this.#focusFirstIn(scope)
    this.settleLater()
  }

  /** Gives this node its page's first focus: at once if the page is in front, else as soon as it comes to the front. */
  startAt(node: FocusNode) {
    const { scope } = node
    if (!scope) return
    scope.start = node
    // A list that loads late doesn't take the focus back after the user or the program has moved it elsewhere.
    const { lastFocused } = scope
    if (node.enter && lastFocused?.isAttached && lastFocused !== this.#makeshift) return
    scope.lastFocused = null
    if (scope === this.#front) this.#focusFirstIn(scope)
  }

  /**
   * Gives the focus to the first item when the page in front has items, but none of them has it. This waits for two
   * frames, since what has `autofocus` may appear a little later than the page.
   */
  settleLater() {
    if (this.#settling || !this.#isUnsettled) return
    this.#settling = true
    requestAnimationFrame(() =>
      requestAnimationFrame(() => {
        this.#settling = false
        if (!this.#isUnsettled) return
        if (this.#waitsForKey(this.#front!)) return
        this.#focusFirstIn(this.#front!)
        clearTimeout(this.#waiting)
        this.#waiting = setTimeout(() => this.#isUnsettled && this.#focusFirstIn(this.#front!, true), patienceMs)
      }),
    )
  }

  /**
   * Whether to focus nothing until the next key press. When the focused item disappears while the user taps, no other
   * item gets the focus at once: the list would scroll to it.
   */
  #waitsForKey(scope: FocusNode): boolean {
    if (this.#highlightMode !== 'touch' || !scope.lastFocused) return false
    const first = firstOf(focusablesIn(scope))
    if (!first || !zoneAround(first)) return false
    this.#leftByFinger = scope.lastFocused
    return true
  }

  get #isUnsettled() {
    if (!this.#front?.isAttached || (this.#front.hasFocus && !this.#isPrimaryLost)) return false
    const { lastFocused } = this.#front
    if (this.#highlightMode !== 'touch' || !lastFocused) return true
    return lastFocused !== this.#leftByFinger && !zoneAround(lastFocused)?.isAttached
  }

  get #isPrimaryLost() {
    return !this.primary?.isAttached
  }

  #focusFirstIn(scope: FocusNode, evenTheWayOut = false) {
    // The last focused item may be gone, but its zone can choose a neighbour.
    for (const place of [zoneAround(scope.lastFocused), scope.start])
      if (place?.isAttached && (place.enter ? place.enter() : this.focus(place))) return
    const first = firstOf(focusablesIn(scope).filter(({ isWayOut }) => evenTheWayOut || !isWayOut))
    if (!first) return
    const zone = zoneAround(first)
    if (zone) zone.enter!()
    else this.focus(first)
    this.#makeshift = this.primary
  }

  /**
   * Gives the focus back after something had it in passing, such as a notice. If `before` has gone, such as a deleted
   * row, its list chooses another item.
   */
  giveBack(before: FocusNode | null) {
    if (before?.requestFocus()) return
    for (let node = before?.parent; node; node = node.parent)
      if (node.isAttached && node.enter) return void node.enter()
  }

  /**
   * Gives the focus back to `before`, and the key with it: the user meant the key for that item, not for the notice
   * that had the focus in passing.
   */
  goOn(before: FocusNode | null, press: KeyPress): boolean {
    const inPassing = this.primary
    if (zoneAround(before)?.stepFromGap?.(press)) return true
    this.giveBack(before)
    return this.primary !== inPassing && this.handle(press)
  }

  /** Acts as if Back was pressed on the remote control. The browser's own Back calls this. */
  pressBack() {
    for (const phase of ['down', 'up'] as const) this.handle({ key: 'back', phase, raw: 'GoBack' })
  }

  #pressEarly() {
    const keys = this.#early
    this.#early = []
    for (const key of keys)
      for (const type of ['keydown', 'keyup']) window.dispatchEvent(new KeyboardEvent(type, { key, cancelable: true }))
  }

  #onKey(event: KeyboardEvent) {
    if (event.defaultPrevented || event.isComposing) return
    // Keys with a modifier belong to the browser, such as Alt+Left, its Back.
    if (event.altKey || event.ctrlKey || event.metaKey) return
    const press = keyPressOf(event)
    const inTextField = isTextField(event.target as Element)
    if (inTextField && belongsToTextField(event.target as HTMLInputElement, press, event)) return
    if (press.phase === 'repeat') {
      // Handles one repeat of a held key in each frame: on a slow device, more would pile up and outlast the key press.
      if (this.#repeatedThisFrame) return event.preventDefault()
      this.#repeatedThisFrame = true
      requestAnimationFrame(() => (this.#repeatedThisFrame = false))
    }
    if (press.phase === 'down' && !this.#isPrimaryLost) this.#pressEarly()
    if (press.phase !== 'up') this.#setHighlightMode('traditional')
    // Keeps the Menu key from opening the browser's own menu, with "Reload" and "Inspect".
    if (this.handle(press) || press.key === 'menu') event.preventDefault()
  }

  /** Handles a key. An error in a handler costs this press, and nothing else. */
  handle(press: KeyPress): boolean {
    try {
      return this.#offer(press)
    } catch (error) {
      reportError(error)
      return true
    }
  }

  #offer(press: KeyPress): boolean {
    if (this.keyGrab?.(press)) return true
    // The focus may not have settled yet on a page that has just appeared: an early key settles it at once.
    if (press.phase === 'down' && this.#isPrimaryLost && this.#front?.isAttached) this.#focusFirstIn(this.#front)
    for (let node = this.primary; node; node = node.parent) if (node.onKey?.(press)) return true
    if (this.unhandledKey?.(press)) return true
    if (press.phase === 'up') return false
    if (this.moveByArrow(press)) return true
    if (press.phase === 'down' && isArrow(press.key) && this.#isPrimaryLost && !this.#front?.lastFocused)
      this.#early.push(press.raw)
    return false
  }

  /**
   * Moves the focus to the nearest item on the arrow's side, inside the same page or sheet. Used where no zone handles
   * the arrow.
   */
  moveByArrow({ key }: KeyPress): boolean {
    if (!isArrow(key)) return false
    const from = this.primary
    if (!from && this.#front) return firstOf(focusablesIn(this.#front))?.requestFocus() ?? false
    const scope = from?.scope
    if (!from?.element || !scope) return false
    const start = from.element.getBoundingClientRect()
    const candidates = focusablesIn(scope).filter((node) => node !== from && liesTowards(key, start, node))
    const next = nearestTo({ key, start }, candidates)
    if (!next) return false
    this.focus(next)
    next.element!.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    return true
  }

  #setHighlightMode(mode: HighlightMode) {
    const next = this.#alwaysHighlight ? 'traditional' : mode
    if (next === this.#highlightMode) return
    this.#highlightMode = next
    this.#showMode()
  }

  #showMode() {
    document.documentElement.dataset.highlight = this.#highlightMode
  }
}

export const focusTree = new FocusTree()

type Arrow = 'up' | 'down' | 'left' | 'right'

const isArrow = (key: KeyPress['key']): key is Arrow => ['up', 'down', 'left', 'right'].includes(key)

function pathOf(node: FocusNode | null): Set<FocusNode> {
  const path = new Set<FocusNode>()
  for (let one = node; one; one = one.parent) path.add(one)
  return path
}

const zoneAround = (node: FocusNode | null) => [...pathOf(node)].find(({ enter }) => enter)

function focusablesIn(scope: FocusNode): FocusNode[] {
  const found: FocusNode[] = []
  const visit = (node: FocusNode) => {
    for (const child of node.children) {
      if (child.isScope) continue
      if (child.isFocusable && !child.skipTraversal) found.push(child)
      visit(child)
    }
  }
  visit(scope)
  return found
}

function liesTowards(key: Arrow, start: DOMRect, node: FocusNode): boolean {
  const rect = node.element!.getBoundingClientRect()
  if (rect.width === 0 && rect.height === 0) return false
  switch (key) {
    case 'up':
      return rect.bottom <= start.top + 1
    case 'down':
      return rect.top >= start.bottom - 1
    case 'left':
      return rect.right <= start.left + 1
    case 'right':
      return rect.left >= start.right - 1
  }
}

/**
 * Finds the first node in reading order. On a scaled page, the tops of nodes side by side may differ by a part of a
 * pixel.
 */
function firstOf(nodes: FocusNode[]): FocusNode | undefined {
  const rtl = document.documentElement.dir === 'rtl'
  const placed = nodes.map((node) => ({ node, rect: node.element!.getBoundingClientRect() }))
  const top = Math.min(...placed.map(({ rect }) => rect.top))
  return placed
    .filter(({ rect }) => rect.top < top + 2)
    .sort((a, b) => (rtl ? b.rect.right - a.rect.right : a.rect.left - b.rect.left))[0]?.node
}

/** Finds the nearest node. Distance across the arrow's direction counts double. */
function nearestTo(from: { key: Arrow; start: DOMRect }, nodes: FocusNode[]): FocusNode | undefined {
  const distance = (node: FocusNode) => {
    const rect = node.element!.getBoundingClientRect()
    const dx = gap(rect.left, rect.right, from.start.left, from.start.right)
    const dy = gap(rect.top, rect.bottom, from.start.top, from.start.bottom)
    return from.key === 'up' || from.key === 'down' ? dy + 2 * dx : dx + 2 * dy
  }
  let best: FocusNode | undefined
  let bestDistance = Infinity
  for (const node of nodes) {
    const one = distance(node)
    // A later node must be nearer by more than 2 pixels. A text field stands a little inside its frame, and would lose
    // to the button beside it otherwise.
    if (one < bestDistance - 2) [best, bestDistance] = [node, one]
  }
  return best
}

const gap = (a1: number, a2: number, b1: number, b2: number) => Math.max(0, a1 - b2, b1 - a2)

function isTextField(element: Element | null): element is HTMLInputElement | HTMLTextAreaElement {
  return element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement
}

/** Whether the key is for the text field: typing, and arrows that still have text to move through. */
function belongsToTextField(field: HTMLInputElement | HTMLTextAreaElement, press: KeyPress, event: KeyboardEvent) {
  switch (press.key) {
    case 'up':
    case 'down':
      return field instanceof HTMLTextAreaElement
    case 'left':
    case 'right': {
      // A field that isn't open for typing leaves the arrows to the program.
      if (focusTree.keyGrab || field.dataset.resting !== undefined) return false
      const { selectionStart: start, selectionEnd: end, value } = field
      if (start !== end) return true
      const toStart = (press.key === 'left') !== (getComputedStyle(field).direction === 'rtl')
      return toStart ? start !== 0 : end !== value.length
    }
    case 'back':
    case 'menu':
      return false
    case 'ok':
      return event.key === ' '
    default:
      return true
  }
}
