import { areAlike, bareNameOf, type Naming } from './entry_names.ts'

/** What tells an entry of a provider's list from the others. Any of it may change, but hardly all at once. */
export interface Traits {
  readonly name: string
  /** The provider's number, or what a new login leaves of the address. Given anew, it means another entry. */
  readonly stream?: string | null
  /** Several may share it, but it always means the same. */
  readonly guideId?: string | null
  readonly categoryId?: number | null
}

/** An old row by its id, or a new entry by its place in the list. */
export interface Candidate extends Traits {
  readonly at: number
  /** Others had the same name, and may not be among the old rows any more. */
  readonly hadNamesakes?: boolean
}

export type Pair = readonly [old: Candidate, entry: Candidate]
type KeyOf = (one: Candidate) => string | null | undefined
const ownGuide: KeyOf = ({ guideId }) => guideId

/** What is known of a new list as a whole. */
export interface ListKnowledge {
  naming: Naming
  neighbours: Neighbours
  numbers: StreamNumbers
}

/**
 * Finds old rows among the entries of a new list. Names decide. Where several have the same one, or it has changed,
 * something else must tell that holds for the rest of the list. What stays open is left out.
 */
export function recognise(
  olds: readonly Candidate[],
  entries: readonly Candidate[],
  { naming, neighbours, numbers }: ListKnowledge,
): readonly Pair[] {
  const pairs: Pair[] = []
  const known = new Set<Candidate>()
  const isOpen = (one: Candidate) => !known.has(one)
  const settle = (old: Candidate, entry: Candidate) => {
    known.add(old).add(entry)
    pairs.push([old, entry])
  }

  const pairByName = (oldName: KeyOf, entryName: KeyOf, isCut: boolean) => {
    const alone: Pair[] = []
    const others: [Candidate[], Candidate[]][] = []
    const oldsByName = Map.groupBy(olds.filter(isOpen), oldName)
    for (const [name, same] of Map.groupBy(entries.filter(isOpen), entryName)) {
      const sameOlds = name ? oldsByName.get(name) : undefined
      if (!sameOlds) continue
      const isAlone = sameOlds.length === 1 && same.length === 1 && !sameOlds[0]!.hadNamesakes
      if (isAlone) alone.push([sameOlds[0]!, same[0]!])
      if (!isAlone || isCut) others.push([sameOlds, same])
    }
    if (!isCut || numbers.areUnknown) numbers.learn(alone)
    if (!isCut) {
      for (const [old, entry] of alone) settle(old, entry)
      neighbours.learn(alone)
    }
    for (const [sameOlds, same] of others) tellApart(sameOlds, same, isCut)
  }

  /** Finds pairs among rows of one name. A name that had to be cut proves nothing by itself. */
  const tellApart = (sameOlds: readonly Candidate[], sameEntries: readonly Candidate[], isCut: boolean) => {
    /** In the order of both where there are several with a key. */
    const pairBy = (oldKey: KeyOf, entryKey = oldKey, how: 'alone' | 'asMany' | 'any' = 'alone') => {
      const byKey = Map.groupBy(sameOlds.filter(isOpen), oldKey)
      for (const [key, same] of Map.groupBy(sameEntries.filter(isOpen), entryKey)) {
        const old = byKey.get(key)
        if (!key || !old || (how !== 'any' && old.length !== same.length) || (how === 'alone' && same.length > 1))
          continue
        if (old.length > 1) old.sort(neighbours.compareRows)
        for (let i = 0; i < Math.min(old.length, same.length); i++) settle(old[i]!, same[i]!)
      }
    }
    // What stands in several categories has one stream.
    pairBy(
      ({ stream, categoryId }) => stream && `${stream} ${categoryId}`,
      (entry) => numbers.findFormer(entry) && `${numbers.findFormer(entry)} ${entry.categoryId}`,
    )
    pairBy(({ stream }) => stream, numbers.findFormer)
    const isAnyAsGood = () => pairBy(({ stream }) => stream, numbers.findFormer, 'any')
    if (sameOlds.some(({ hadNamesakes }) => hadNamesakes)) {
      isAnyAsGood()
      return
    }
    for (const guideOf of isCut ? [ownGuide] : [ownGuide, () => '']) {
      const key = (between: string | null, one: Candidate) => between && `${between} ${guideOf(one)}`
      pairBy(
        (old) => key(neighbours.ofRow(old), old),
        (entry) => key(neighbours.ofEntry(entry), entry),
        'asMany',
      )
    }
    pairBy(({ guideId, categoryId }) => (guideId || categoryId ? `${categoryId} ${guideId}` : null))
    pairBy(ownGuide)
    if (!isCut) pairBy(() => 'the only one left')
    isAnyAsGood()
  }

  const pairRenamed = () => {
    const oldsByStream = Map.groupBy(olds.filter(isOpen), ({ stream }) => stream)
    for (const [stream, [entry, another]] of Map.groupBy(entries.filter(isOpen), numbers.findFormer)) {
      const [old, anotherOld] = oldsByStream.get(stream) ?? []
      if (!stream || !old || !entry || another || anotherOld) continue
      if ((old.guideId && old.guideId === entry.guideId) || areAlike(old, entry)) settle(old, entry)
    }
  }

  pairByName(naming.ofRow, naming.ofEntry, false)
  pairByName(bareNameOf, bareNameOf, true)
  pairRenamed()
  return pairs
}

/** The entries that might be one of a few old rows. */
export function couldBeAmong(olds: readonly Candidate[], entries: readonly Candidate[], naming: Naming): Candidate[] {
  const names = new Set(olds.flatMap((old) => [naming.ofRow(old), bareNameOf(old)]))
  const streams = new Set(olds.map(({ stream }) => stream))
  return entries.filter(
    (entry) => streams.has(entry.stream) || names.has(naming.ofEntry(entry)) || names.has(bareNameOf(entry)),
  )
}

/** Between which known rows a row stood, and an entry stands. */
export class Neighbours {
  readonly #oldIds: Float64Array
  readonly #newestId: number
  readonly #findOrder: () => ReadonlyMap<number, number>
  /** Of the known rows, in the order of the new list. */
  #places: number[] | null = null
  #orders: number[] = []
  #sortedOrders: number[] = []
  /** Where a row stood: the user may have moved many, and others have new ids. */
  #orderOf = (id: number) => id

  /**
   * By the places of the entries, 0 for those without an old row; newer rows than this one don't count. The order is the
   * user's, by ids.
   */
  constructor(oldIds: Float64Array, newestId: number, findOrder: () => ReadonlyMap<number, number>) {
    this.#oldIds = oldIds
    this.#newestId = newestId
    this.#findOrder = findOrder
  }

  learn(pairs: readonly Pair[]) {
    for (const [old, entry] of pairs) this.#oldIds[entry.at] ||= old.at
    if (pairs.length > 0) this.#places = null
  }

  readonly compareRows = (a: Candidate, b: Candidate): number => {
    this.#look()
    return this.#orderOf(a.at) - this.#orderOf(b.at)
  }

  ofRow({ at }: Candidate): string | null {
    this.#look()
    return between(this.#sortedOrders, firstFrom(this.#sortedOrders, this.#orderOf(at)))
  }

  ofEntry({ at }: Candidate): string | null {
    const places = this.#look()
    return between(this.#orders, firstFrom(places, at))
  }

  #look(): readonly number[] {
    if (this.#places) return this.#places
    this.#places = []
    const ids: number[] = []
    for (let place = 0; place < this.#oldIds.length; place++) {
      const id = this.#oldIds[place]!
      if (id === 0 || id > this.#newestId) continue
      this.#places.push(place)
      ids.push(id)
    }
    const order = this.#findOrder()
    const orders = ids.map((id) => order.get(id)!)
    const isById = countAscending(ids) > countAscending(orders)
    this.#orderOf = isById ? (id) => id : (id) => order.get(id)!
    this.#orders = isById ? ids : orders
    // In another order, neighbours tell nothing.
    if (countAscending(this.#orders) < ids.length * 0.65) this.#orders = []
    this.#sortedOrders = this.#orders.toSorted((a, b) => a - b)
    return this.#places
  }
}

function countAscending(numbers: readonly number[]): number {
  let count = 0
  for (let i = 1; i < numbers.length; i++) if (numbers[i]! > numbers[i - 1]!) count++
  return count
}

const between = (orders: readonly number[], next: number) =>
  next > 0 && next < orders.length ? `${orders[next - 1]} ${orders[next]}` : null

/** How a provider's numbers have moved: what an entry has now may have been another's. */
export class StreamNumbers {
  /** Places in the list where nothing has. */
  readonly #unmoved: readonly number[]
  readonly #stayUnlessKnown: boolean
  /** By the places of entries that their names tell; NaN where numbers can't be compared. */
  readonly #moves = new Map<number, number>()
  #places: number[] = []

  constructor(unmoved: readonly number[], stayUnlessKnown = false) {
    this.#unmoved = unmoved
    this.#stayUnlessKnown = stayUnlessKnown
  }

  get areUnknown(): boolean {
    return this.#unmoved.length + this.#moves.size === 0
  }

  get haveMoved(): boolean {
    const moved = this.#moves.values().filter((move) => move !== 0)
    return [...moved].length > (this.#unmoved.length + this.#moves.size) * 0.1
  }

  learn(pairs: readonly Pair[]) {
    for (const [{ stream: old }, { stream, at }] of pairs) {
      if (old && stream) this.#moves.set(at, old === stream ? 0 : Number(stream) - Number(old))
    }
    this.#places = [...this.#moves.keys()].sort((a, b) => a - b)
  }

  /** The number that the entry had before, if those around it agree. */
  readonly findFormer = ({ at, stream }: Candidate): string | null => {
    if (!stream) return null
    const around = [...nearest(this.#unmoved, at), ...nearest(this.#places, at)]
      .sort((a, b) => Math.abs(a - at) - Math.abs(b - at))
      .slice(0, 16)
      .map((place) => this.#moves.get(place) ?? 0)
    if (around.length === 0) return this.#stayUnlessKnown ? stream : null
    const [move] = around.toSorted((a, b) => a - b).slice(around.length >> 1)
    if (around.filter((other) => other === move).length < around.length * 0.8) return null
    return move === 0 ? stream : String(Number(stream) - move!)
  }
}

function nearest(places: readonly number[], place: number): readonly number[] {
  const next = firstFrom(places, place)
  return places.slice(Math.max(0, next - 8), next + 8)
}

/** Where the first number stands that isn't smaller; they are sorted. */
export function firstFrom(numbers: readonly number[], wanted: number): number {
  let [from, to] = [0, numbers.length]
  while (from < to) {
    const middle = (from + to) >> 1
    if (numbers[middle]! < wanted) from = middle + 1
    else to = middle
  }
  return from
}
