import { yieldToEventLoop } from './bulk_work.ts'
import { areAlike, bareNameOf, type Named, type Naming } from './entry_names.ts'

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
export interface Candidate extends Traits, Named {
  readonly at: number
  isKnown?: boolean
  /** Others had the same name, and may not be among the old rows any more. */
  readonly hadNamesakes?: boolean
}

export type Pair = readonly [old: Candidate, entry: Candidate]
type KeyOf = (one: Candidate) => string | null | undefined

/** What is known of a new list as a whole. */
export interface ListKnowledge {
  naming: Naming
  neighbours: Neighbours
  numbers: StreamNumbers
}

/** How names are compared; those that have to be cut prove nothing by themselves. */
export type NameForm = 'whole' | 'cut'

function nameOf(form: NameForm, { ofRow, ofEntry }: Naming) {
  return form === 'whole' ? { ofRow, ofEntry } : { ofRow: bareNameOf, ofEntry: bareNameOf }
}

/**
 * Finds old rows among the entries of a new list by their names. Where several have the same one, or it had to be cut,
 * something else must tell that holds for the rest of the list, too. What stays open is left out.
 */
export async function pairByName(
  form: NameForm,
  olds: readonly Candidate[],
  entries: readonly Candidate[],
  list: ListKnowledge,
): Promise<Pair[]> {
  const { naming, neighbours, numbers } = list
  const names = nameOf(form, naming)
  const oldsByName = Map.groupBy(olds.filter(isOpen), names.ofRow)
  await yieldToEventLoop()
  const entriesByName = Map.groupBy(entries.filter(isOpen), names.ofEntry)
  await yieldToEventLoop()
  const alone: Pair[] = []
  const others: [Candidate[], Candidate[]][] = []
  for (const [name, same] of entriesByName) {
    const sameOlds = name === '' ? undefined : oldsByName.get(name)
    if (!sameOlds) continue
    const isAlone = sameOlds.length === 1 && same.length === 1 && !sameOlds[0]!.hadNamesakes
    if (isAlone) alone.push([sameOlds[0]!, same[0]!])
    if (!isAlone || form === 'cut') others.push([sameOlds, same])
  }
  const pairs = form === 'whole' ? alone : []
  for (const pair of pairs) settle(pair)
  neighbours.learn(pairs)
  if (form === 'whole' || numbers.areUnknown) numbers.learn(alone)
  await yieldToEventLoop()
  return [...pairs, ...others.flatMap(([sameOlds, same]) => tellApart(form, sameOlds, same, list))]
}

/** Those of the same name. */
function tellApart(
  form: NameForm,
  olds: readonly Candidate[],
  entries: readonly Candidate[],
  { neighbours, numbers }: ListKnowledge,
): Pair[] {
  const pairs: Pair[] = []
  /** In the order of both where there are several with a key. */
  const pairBy = (oldKey: KeyOf, entryKey = oldKey, how: 'alone' | 'asMany' | 'any' = 'alone') => {
    const byKey = Map.groupBy(olds.filter(isOpen), oldKey)
    for (const [key, same] of Map.groupBy(entries.filter(isOpen), entryKey)) {
      const old = byKey.get(key)
      if (!key || !old || (how !== 'any' && old.length !== same.length) || (how === 'alone' && same.length > 1))
        continue
      if (old.length > 1) old.sort(neighbours.compareRows)
      for (let i = 0; i < Math.min(old.length, same.length); i++) pairs.push(settle([old[i]!, same[i]!]))
    }
  }
  const inCategory = (stream: string | null | undefined, { categoryId }: Candidate) =>
    stream && `${stream} ${categoryId}`
  pairBy(
    (old) => inCategory(old.stream, old),
    (entry) => inCategory(numbers.findFormer(entry), entry),
  )
  pairBy(({ stream }) => stream, numbers.findFormer)
  if (!olds.some(({ hadNamesakes }) => hadNamesakes)) {
    const ownGuide: KeyOf = ({ guideId }) => guideId
    for (const guideOf of form === 'cut' ? [ownGuide] : [ownGuide, () => '']) {
      const key = (between: string | null, one: Candidate) => between && `${between} ${guideOf(one)}`
      pairBy(
        (old) => key(neighbours.ofRow(old), old),
        (entry) => key(neighbours.ofEntry(entry), entry),
        'asMany',
      )
    }
    pairBy(({ guideId, categoryId }) => (guideId || categoryId ? `${categoryId} ${guideId}` : null))
    pairBy(ownGuide)
    if (form === 'whole') pairBy(() => 'the only one left')
  }
  // What stands in several categories has one stream: each is as good as the others.
  pairBy(({ stream }) => stream, numbers.findFormer, 'any')
  return pairs
}

/** Finds old rows whose streams have another name now. */
export function pairRenamed(
  olds: readonly Candidate[],
  entries: readonly Candidate[],
  { numbers }: ListKnowledge,
): Pair[] {
  const pairs: Pair[] = []
  const oldsByStream = Map.groupBy(olds.filter(isOpen), ({ stream }) => stream)
  for (const [stream, [entry, another]] of Map.groupBy(entries.filter(isOpen), numbers.findFormer)) {
    const [old, anotherOld] = oldsByStream.get(stream) ?? []
    if (!stream || !old || !entry || another || anotherOld) continue
    if ((old.guideId && old.guideId === entry.guideId) || areAlike(old, entry)) pairs.push(settle([old, entry]))
  }
  return pairs
}

/** The entries that might be one of a few old rows, by names of this form or by their streams. */
export function couldBeAmong(
  form: NameForm,
  olds: readonly Candidate[],
  entries: readonly Candidate[],
  naming: Naming,
): Candidate[] {
  const wanted = olds.filter(isOpen)
  if (wanted.length === 0) return []
  const { ofRow, ofEntry } = nameOf(form, naming)
  const names = new Set(wanted.map(ofRow))
  const streams = new Set(wanted.map(({ stream }) => stream))
  return entries.filter((entry) => isOpen(entry) && (streams.has(entry.stream) || names.has(ofEntry(entry))))
}

const isOpen = ({ isKnown }: Candidate) => !isKnown

function settle(pair: Pair): Pair {
  for (const one of pair) one.isKnown = true
  return pair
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
