import { nextFrame } from '../motion/frames.ts'
import { focusMemory, type FocusMemoryKey } from './focus_memory.ts'
import { focusRegistry } from './focus_registry.ts'
import { FocusNode, focusTree } from './focus_tree.ts'
import type { KeyPress } from './keys.ts'

export type FocusZoneStatus = 'loading' | 'ready' | 'error'
/**
 * Which item gets the focus when the zone does. `memoryFirst`: the item that had it last, or else the preferred one.
 * `selectedFirst`: always the preferred one.
 */
export type FocusPolicy = 'memoryFirst' | 'selectedFirst'
/** `start` and `end` follow the reading direction. */
export type FocusDirection = 'start' | 'end' | 'above' | 'below'

/** Ids of the zones beyond each edge. */
export interface FocusNeighbours {
  readonly start?: string
  readonly end?: string
  readonly above?: string
  readonly below?: string
  /**
   * The arrow that the zone leaves to whatever is around it. The shell, for example, opens its side rail with that
   * arrow.
   */
  readonly passThrough?: FocusDirection
  /**
   * Finds the neighbour at the moment when an arrow is pressed. The fixed ids (`start` to `below`) count only when this
   * returns undefined.
   */
  readonly resolve?: (direction: FocusDirection, zone: FocusZone) => string | undefined
}

export interface FocusZoneConfig {
  readonly zoneId: string
  /** The items' keys in the order on the screen, a grid row by row. Each key is unique within the zone. */
  readonly itemKeys: readonly string[]
  readonly memoryKey: FocusMemoryKey
  readonly policy?: FocusPolicy
  readonly status?: FocusZoneStatus
  /**
   * The item that `policy` calls the preferred one, as a rule the selected item. A function is called when the focus
   * comes.
   */
  readonly preferredKey?: string | ((itemKeys: readonly string[]) => string | undefined)
  readonly neighbours?: FocusNeighbours
  readonly axis?: 'vertical' | 'horizontal'
  /** Two or more columns make a grid. */
  readonly columns?: number
  /** Called after an arrow has moved the focus inside the zone. */
  readonly onMoved?: (key: string) => void
  /** Called each time an item gets the focus, by whatever means. */
  readonly onFocus?: (key: string) => void
  /**
   * Called when the last focused item has disappeared while the focus was elsewhere, with the item that takes its
   * place.
   */
  readonly onReplaced?: (key: string) => void
  /** Called first when Up is pressed, not just held, at the top of the zone. True means that it has moved the focus. */
  readonly aboveExit?: () => boolean
  /**
   * Called when an arrow finds no further item in the zone, before the focus goes to a neighbour. True means that the
   * arrow is used up.
   */
  readonly onEdge?: (direction: FocusDirection) => boolean
  /** Makes a neighbour exist, for example opens a section, before the focus is handed to it. */
  readonly ensureZone?: (zoneId: string) => Promise<void>
  /**
   * Builds the item at that index and brings it into view, so that its node gets an element. May return a promise if
   * that takes time.
   */
  readonly reveal?: (index: number) => Promise<void> | void
  /** Finds the node that gets the focus when there is an error or no item: a retry or add button. */
  readonly fallbackNode?: () => FocusNode | null
  /** Gives this zone its page's first focus, as soon as there are items. */
  readonly autofocus?: boolean
}

const nearest = { block: 'nearest', inline: 'nearest', behavior: 'instant' } as const
const framesToWait = 10
const nodesToKeep = 95

/**
 * A list, grid or row of buttons that the remote control moves through. It knows its items by text keys, moves the
 * focus one step for each arrow, hands it to a neighbouring zone at its edges, and remembers where it was. A key press
 * acts at once; it only waits for items and zones that are still being built.
 */
export class FocusZone {
  config: FocusZoneConfig
  /** The node around the items. It gets the keys that they haven't used. */
  readonly regionNode: FocusNode
  currentKey: string | null = null
  readonly #nodes = new Map<string, FocusNode>()
  readonly #askedAt = new WeakMap<FocusNode, number>()
  #nodesToKeep = nodesToKeep
  #keyIndex: { keys: readonly string[]; index: Map<string, number> } | null = null
  /** Counts the requests for the focus. A request that has waited gives up if there was a newer one. */
  #requestEpoch = 0
  #moveInFlight = false
  /** The next step of a held key, while a move is under way. Forgotten when the key is released. */
  #queuedDirection: FocusDirection | null = null
  /** Arrows pressed while a move was under way. Unlike the repeats of a held key, each of them counts. */
  readonly #pressed: FocusDirection[] = []
  #heldKey: string | null = null
  #edgeHandled = false
  /**
   * The keys of the items that stood beside the focused item when it disappeared. Null again once the user moves on.
   */
  #gap: Partial<Record<FocusDirection, string>> | null = null
  isMounted = false
  /** Shows that there is nothing beyond the edge, by a small movement. Set by the control that draws the zone. */
  bump: ((direction: FocusDirection) => void) | null = null
  /** Set by the enclosing page: gives the focus to the page's header. */
  shellHeaderFocus: ((zone: FocusZone) => boolean) | null = null

  constructor(config: FocusZoneConfig) {
    this.config = config
    this.regionNode = new FocusNode('FocusRegion', { canRequestFocus: false, skipTraversal: true })
    this.regionNode.onKey = (press) => this.onKey(press)
    this.regionNode.enter = () => {
      const focused = this.requestFocus()
      settle(focused)
      // A zone that is still loading counts as focused. Otherwise something else would get the focus meanwhile, and OK
      // would press that.
      return focused !== false || this.config.status === 'loading'
    }
    this.regionNode.stepFromGap = ({ key }) => {
      const direction = directionOf(key)
      if (!direction || !this.#gap || this.#columns > 1 || !this.#isInAxis(direction)) return false
      settle(this.requestFocus(this.#gap[direction]))
      return true
    }
  }

  mount() {
    this.isMounted = true
    focusMemory.setOrder(this.config.memoryKey, this.config.itemKeys)
    focusRegistry.register(this.config.zoneId, this)
  }

  unmount() {
    this.isMounted = false
    this.#requestEpoch++
    focusRegistry.unregister(this.config.zoneId, this)
  }

  /**
   * Takes a new configuration. If the focused item is no longer in it, the nearest item that is left gets the focus.
   */
  update(config: FocusZoneConfig) {
    const old = this.config
    this.config = config
    if (!this.isMounted) return
    if (config.zoneId !== old.zoneId) {
      focusRegistry.unregister(old.zoneId, this)
      focusRegistry.register(config.zoneId, this)
    }
    const sameMemory = JSON.stringify(config.memoryKey) === JSON.stringify(old.memoryKey)
    if (sameMemory && sameKeys(config.itemKeys, old.itemKeys)) {
      // Only the content of rows has changed, not their keys: the next key press needn't index the whole list again.
      if (this.#keyIndex?.keys === old.itemKeys) this.#keyIndex.keys = config.itemKeys
      return
    }
    if (sameMemory) {
      const at = this.currentKey === null ? -1 : old.itemKeys.indexOf(this.currentKey)
      const isGone = this.currentKey !== null && this.indexOfKey(this.currentKey) < 0
      const vanished = isGone && this.regionNode.hasFocus
      const replacement = isGone ? focusMemory.recall(config.memoryKey, config.itemKeys) : undefined
      if (isGone && at >= 0) {
        const isLeft = (key: string) => this.indexOfKey(key) >= 0
        const [before, behind] = [old.itemKeys.slice(0, at).findLast(isLeft), old.itemKeys.slice(at).find(isLeft)]
        this.#gap = { above: before, start: before, below: behind, end: behind }
        if (!vanished && replacement !== undefined) config.onReplaced?.(replacement)
      }
      focusMemory.setOrder(config.memoryKey, config.itemKeys)
      if (vanished) {
        const lost = this.nodeFor(this.currentKey!)
        queueMicrotask(() => {
          if (!this.isMounted) return
          // While the user taps, the replacement gets the focus only with the next key press. Otherwise he would see
          // the list scroll to it.
          if (replacement !== undefined && focusTree.highlightMode === 'touch') return
          if (replacement !== undefined) settle(this.#requestItem(replacement))
          else {
            this.#requestEpoch++
            if (!this.config.fallbackNode?.()?.requestFocus()) lost.detach()
          }
        })
      }
    } else {
      this.#requestEpoch++
      this.#moveInFlight = false
      this.#forgetQueued()
      this.#gap = null
      this.currentKey = null
      focusMemory.setOrder(config.memoryKey, config.itemKeys)
    }
    this.#prune((key) => this.indexOfKey(key) < 0)
  }

  /** The item's node, made on first use. */
  nodeFor(key: string): FocusNode {
    let node = this.#nodes.get(key)
    if (!node) {
      if (this.#nodes.size > this.#nodesToKeep) {
        this.#prune((other) => this.#isForgotten(this.#nodes.get(other)!))
        // Nodes of the last two seconds can't be dropped, and a finger that scrolls fast makes many. With a fixed
        // limit, each new node would have all of them checked again.
        this.#nodesToKeep = Math.max(nodesToKeep, 2 * this.#nodes.size)
      }
      node = new FocusNode(`${this.config.zoneId}:${key}`)
      node.listen((hasFocus) => {
        if (!hasFocus) return
        this.currentKey = key
        focusMemory.remember(this.config.memoryKey, key, this.config.itemKeys)
        this.config.onFocus?.(key)
      })
      this.#nodes.set(key, node)
    }
    if (!node.isAttached) this.#askedAt.set(node, performance.now())
    return node
  }

  /**
   * Whether the node can be dropped. An item that is just being drawn has a node but no element yet, and must not lose
   * the node.
   */
  #isForgotten(node: FocusNode): boolean {
    return !node.isAttached && performance.now() - this.#askedAt.get(node)! > 2000
  }

  indexOfKey(key: string): number {
    const keys = this.config.itemKeys
    if (this.#keyIndex?.keys !== keys) this.#keyIndex = { keys, index: new Map(keys.map((one, i) => [one, i])) }
    return this.#keyIndex.index.get(key) ?? -1
  }

  /** Whether the zone is in the focus tree, and not on a covered page. */
  isReady(): boolean {
    return this.isMounted && this.regionNode.isAttached
  }

  /** Focuses the zone: the target, else the item that its policy chooses. True when something took the focus. */
  requestFocus(target?: string): boolean | Promise<boolean> {
    const { itemKeys, status = 'ready', fallbackNode } = this.config
    if (status === 'loading') {
      this.#requestEpoch++
      return false
    }
    if (status === 'error' || itemKeys.length === 0) {
      this.#requestEpoch++
      return fallbackNode?.()?.requestFocus() ?? false
    }
    const known = (key: string | undefined) => (key !== undefined && this.indexOfKey(key) >= 0 ? key : undefined)
    let chosen = known(target) ?? known(entryKey(this.config))
    if (chosen !== undefined && !this.#canEnter(chosen)) chosen = undefined
    chosen ??= itemKeys.find((key) => this.#canEnter(key)) ?? itemKeys[0]!
    return this.#requestItem(chosen)
  }

  onKey({ key, phase, raw }: KeyPress): boolean {
    if (phase === 'up') {
      if (raw === this.#heldKey) {
        this.#heldKey = null
        this.#edgeHandled = false
        this.#queuedDirection = null
      }
      return false
    }
    const direction = directionOf(key)
    const { neighbours } = this.config
    if (!direction || !this.regionNode.hasFocus) return false
    const firstPress = phase === 'down'
    const isOurs = neighbours ? direction !== neighbours.passThrough : this.#isInAxis(direction)
    // Leaves an arrow to whatever is around the zone, but uses up the repeats of a held Left or Right: the focus leaves
    // the zone sideways only by a new key press.
    if (!isOurs) return isHorizontal(direction) && !firstPress
    if (firstPress) {
      this.#heldKey = raw
      this.#edgeHandled = false
    }
    if (this.#moveInFlight) {
      if (!isHorizontal(direction) || !firstPress) {
        if (firstPress) this.#pressed.push(direction)
        else this.#queuedDirection = direction
        return true
      }
      this.#requestEpoch++
      this.#moveInFlight = false
      this.#forgetQueued()
    }
    this.moveFocus(direction, firstPress)
    return true
  }

  moveFocus(direction: FocusDirection, firstPress: boolean): void {
    this.#gap = null
    const sidewaysRepeat = isHorizontal(direction) && !firstPress
    const from = this.currentKey === null ? -1 : this.indexOfKey(this.currentKey)
    if (from < 0) {
      const neighbour = this.#neighbour(direction)
      if (neighbour === undefined) settle(this.requestFocus())
      else if (!sidewaysRepeat) settle(this.#focusNeighbourZone(neighbour))
      return
    }
    const target = this.#findTarget(from, direction)
    if (target !== undefined) return this.#focusByArrow(target)

    if (direction === 'above' && firstPress && this.config.aboveExit?.()) {
      this.#edgeHandled = true
      return
    }
    if (!sidewaysRepeat && this.config.onEdge?.(direction)) {
      this.#edgeHandled = true
      return
    }
    const neighbour = this.#neighbour(direction)
    if (neighbour !== undefined) {
      if (!sidewaysRepeat) settle(this.#focusNeighbourZone(neighbour))
      return
    }
    if (direction === 'above' && firstPress && this.shellHeaderFocus?.(this)) {
      this.#edgeHandled = true
      return
    }
    if (this.#isInAxis(direction) && !this.#edgeHandled) {
      this.#edgeHandled = true
      this.bump?.(direction)
    }
  }

  #focusByArrow(key: string): void {
    const done = (succeeded: boolean): void => {
      this.#moveInFlight = false
      if (!this.isMounted) return
      if (succeeded) this.config.onMoved?.(key)
      if (!succeeded) return this.#forgetQueued()
      const pressed = this.#pressed.shift()
      if (pressed) return this.moveFocus(pressed, true)
      const queued = this.#queuedDirection
      this.#queuedDirection = null
      if (queued && this.#heldKey !== null) this.moveFocus(queued, false)
    }
    const focused = this.#requestItem(key)
    if (typeof focused === 'boolean') return done(focused)
    this.#moveInFlight = true
    settle(focused.then(done))
  }

  #requestItem(key: string): boolean | Promise<boolean> {
    const epoch = ++this.#requestEpoch
    const index = this.indexOfKey(key)
    if (index < 0) return false
    const node = this.nodeFor(key)
    if (node.isFocusable) return this.#focusItem(key, node)
    const revealed = this.config.reveal?.(index)
    if (node.isFocusable) return this.#focusItem(key, node)
    return this.#waitForItem(key, epoch, revealed)
  }

  async #waitForItem(key: string, epoch: number, revealed: Promise<void> | void): Promise<boolean> {
    await revealed
    for (let frame = 0; ; frame++) {
      if (!this.isMounted || epoch !== this.#requestEpoch) return false
      const node = this.nodeFor(key)
      if (node.isFocusable) return this.#focusItem(key, node)
      if (frame === framesToWait) return false
      await nextFrame()
    }
  }

  #focusItem(key: string, node: FocusNode): boolean {
    this.currentKey = key
    // Long lists bring their rows into view by `reveal`, which knows where they are without measuring the page.
    const { reveal } = this.config
    if (reveal) settle(reveal(this.indexOfKey(key)))
    if (!focusTree.focus(node)) return false
    // Scrolls in the next frame: if it did so now, the browser would lay out the page twice.
    if (!reveal) requestAnimationFrame(() => node.hasFocus && node.element?.scrollIntoView(nearest))
    return true
  }

  async #focusNeighbourZone(zoneId: string) {
    const epoch = ++this.#requestEpoch
    this.#moveInFlight = true
    // Whether the focus may still move on. It may not once the user has gone elsewhere, such as to the side rail.
    const isCurrent = () => this.isMounted && epoch === this.#requestEpoch && this.regionNode.hasFocus
    try {
      const { ensureZone } = this.config
      const zone = focusRegistry.lookup(zoneId)
      if (!zone?.isReady() && ensureZone) {
        await ensureZone(zoneId)
        await focusRegistry.waitForTarget(zoneId, { guard: isCurrent, maxFrames: framesToWait })
      } else if (zone && (!zone.isMounted || zone.config.status === 'loading')) {
        // Waits without a limit: a list of fifty thousand rows may load for seconds, and no key press may be lost.
        await focusRegistry.waitForTarget(zoneId, { guard: isCurrent, maxFrames: Infinity })
      }
      if (!isCurrent() || !(await focusRegistry.focusZone(zoneId))) return
      for (const direction of this.#pressed.splice(0)) focusRegistry.lookup(zoneId)?.moveFocus(direction, true)
    } finally {
      if (epoch === this.#requestEpoch) {
        this.#moveInFlight = false
        this.#forgetQueued()
      }
    }
  }

  #forgetQueued() {
    this.#queuedDirection = null
    this.#pressed.length = 0
  }

  #neighbour(direction: FocusDirection): string | undefined {
    const { neighbours } = this.config
    return neighbours?.resolve?.(direction, this) ?? neighbours?.[direction]
  }

  #isInAxis(direction: FocusDirection): boolean {
    return this.#columns > 1 || isHorizontal(direction) === (this.config.axis === 'horizontal')
  }

  get #columns() {
    return this.config.columns ?? 1
  }

  /** Whether the item can get the focus. One that isn't built yet can: it is built on request. */
  #canEnter(key: string): boolean {
    const node = this.#nodes.get(key)
    return !node?.isAttached || node.isFocusable
  }

  #findTarget(from: number, direction: FocusDirection): string | undefined {
    if (!this.#isInAxis(direction)) return undefined
    const { itemKeys } = this.config
    const step = direction === 'start' || direction === 'above' ? -1 : 1
    const columns = this.#columns
    const canEnter = (index: number) => this.#canEnter(itemKeys[index]!)
    if (columns < 2 || isHorizontal(direction)) {
      const row = Math.floor(from / columns)
      const isInRow = (index: number) => columns < 2 || Math.floor(index / columns) === row
      for (let i = from + step; i >= 0 && i < itemKeys.length && isInRow(i); i += step)
        if (canEnter(i)) return itemKeys[i]
      return undefined
    }
    const column = from % columns
    for (let row = Math.floor(from / columns) + step; row >= 0 && row * columns < itemKeys.length; row += step) {
      const first = row * columns
      const last = Math.min(first + columns, itemKeys.length) - 1
      for (let away = 0; away < columns; away++) {
        // The item nearer the start of the row is tried first, where two are equally far away.
        for (const index of away === 0 ? [first + column] : [first + column - away, first + column + away])
          if (index >= first && index <= last && canEnter(index)) return itemKeys[index]
      }
    }
    return undefined
  }

  #prune(isOutdated: (key: string) => boolean) {
    for (const [key, node] of this.#nodes)
      if (isOutdated(key) && !node.hasFocus && key !== this.currentKey) this.#nodes.delete(key)
  }
}

/** The item that the zone's policy chooses when the focus comes without a target. */
export function entryKey({
  itemKeys,
  memoryKey,
  policy = 'memoryFirst',
  preferredKey,
}: Pick<FocusZoneConfig, 'itemKeys' | 'memoryKey' | 'policy' | 'preferredKey'>): string | undefined {
  const last = policy === 'memoryFirst' ? focusMemory.recall(memoryKey, itemKeys) : undefined
  return last ?? (typeof preferredKey === 'function' ? preferredKey(itemKeys) : preferredKey)
}

export function directionOf(key: KeyPress['key']): FocusDirection | null {
  if (key === 'up') return 'above'
  if (key === 'down') return 'below'
  if (key !== 'left' && key !== 'right') return null
  return (key === 'left') === isRightToLeft() ? 'end' : 'start'
}

/** Whether the interface runs from right to left. The whole page has one direction, so this needs no measuring. */
export const isRightToLeft = () => document.documentElement.dir === 'rtl'

const isHorizontal = (direction: FocusDirection) => direction === 'start' || direction === 'end'

const sameKeys = (a: readonly string[], b: readonly string[]) =>
  a === b || (a.length === b.length && a.every((key, i) => key === b[i]))

/** Reports the failure of a promise that nobody waits for: such a failure is a fault in the program. */
function settle(pending: unknown) {
  if (pending instanceof Promise) pending.catch(reportError)
}
