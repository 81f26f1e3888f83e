/** Where a zone's last focused item is kept: `{ scope: 'liveTv', section: 'channels', ownerId: 3, subKey: 'all' }`. */
export interface FocusMemoryKey {
  readonly scope: string
  readonly section: string
  readonly ownerId?: number
  readonly subKey?: string
}

/**
 * Remembers the last focused item of each list while the program runs. A user who comes back lands on that item, or on
 * its nearest neighbour that is left.
 */
export class FocusMemory {
  readonly #lastKeys = new Map<string, string>()
  readonly #lastOrders = new Map<string, readonly string[]>()

  /**
   * Remembers the focused item. `itemKeys` is the list that it stands in: the section may have shown another list
   * before.
   */
  remember(memoryKey: FocusMemoryKey, itemKey: string, itemKeys?: readonly string[]) {
    const key = textOf(memoryKey)
    this.#lastKeys.set(key, itemKey)
    if (itemKeys) this.#lastOrders.set(key, itemKeys)
  }

  /**
   * Remembers the order of a list. While the remembered item is missing, the last order that contained it is kept, to
   * find its neighbours.
   */
  setOrder(memoryKey: FocusMemoryKey, itemKeys: readonly string[]) {
    const last = this.lastKey(memoryKey)
    const hasLast = (keys: readonly string[] = []) => last !== undefined && keys.includes(last)
    if (hasLast(itemKeys) || !hasLast(this.#lastOrders.get(textOf(memoryKey))))
      this.#lastOrders.set(textOf(memoryKey), itemKeys)
  }

  lastKey(memoryKey: FocusMemoryKey): string | undefined {
    return this.#lastKeys.get(textOf(memoryKey))
  }

  /**
   * Finds the remembered item. If that has gone, finds the next item of the old order that is still there, or else the
   * last one before it.
   */
  recall(memoryKey: FocusMemoryKey, currentKeys: readonly string[]): string | undefined {
    const last = this.lastKey(memoryKey)
    if (last === undefined || currentKeys.length === 0) return undefined
    if (currentKeys.includes(last)) return last
    const order = this.#lastOrders.get(textOf(memoryKey)) ?? []
    const at = order.indexOf(last)
    if (at < 0) return undefined
    const current = new Set(currentKeys)
    return order.slice(at).find((key) => current.has(key)) ?? order.slice(0, at).findLast((key) => current.has(key))
  }
}

const textOf = ({ scope, section, ownerId, subKey }: FocusMemoryKey) =>
  JSON.stringify([scope, section, ownerId, subKey])

export const focusMemory = new FocusMemory()
