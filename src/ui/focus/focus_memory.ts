/** Where a zone's last focused item is kept: `{ scope: 'liveTv', section: 'channels', ownerId: 3, subKey: 'all' }`. */
export interface FocusMemoryKey {
  readonly scope: string
  readonly section: string
  readonly ownerId?: number
  readonly subKey?: string
}

/** For the whole run: coming back lands on the item that the user left, or on its nearest neighbour that is left. */
export class FocusMemory {
  readonly #lastKeys = new Map<string, string>()
  readonly #lastOrders = new Map<string, readonly string[]>()

  /** `itemKeys` is the list that the item stands in: another one may have been there before. */
  remember(memoryKey: FocusMemoryKey, itemKey: string, itemKeys?: readonly string[]) {
    const key = textOf(memoryKey)
    this.#lastKeys.set(key, itemKey)
    if (itemKeys) this.#lastOrders.set(key, itemKeys)
  }

  /** As long as the remembered item is missing, the order that still had it is kept, to find its neighbours. */
  setOrder(memoryKey: FocusMemoryKey, itemKeys: readonly string[]) {
    const last = this.lastKey(memoryKey)
    const hasLast = (keys: readonly string[] = []) => last !== undefined && keys.includes(last)
    if (hasLast(itemKeys) || !hasLast(this.#lastOrders.get(textOf(memoryKey))))
      this.#lastOrders.set(textOf(memoryKey), itemKeys)
  }

  lastKey(memoryKey: FocusMemoryKey): string | undefined {
    return this.#lastKeys.get(textOf(memoryKey))
  }

  /** The remembered item, or what followed it in the old order, or what came before it. */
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
