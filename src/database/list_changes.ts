/** How a new list differs from the old one as a whole, as far as it is known yet. */

/** So many known entries on either side of one tell how its number has moved. */
const mostAround = 8
/** And so many of them must agree. */
const agreeingShare = 0.8
/** With fewer known entries behind the ones that stood before them, a list counts as arranged anew. */
const orderedShare = 0.65
/** With more numbers that have moved, what went earlier can't be found by its number any more. */
const renumberedShare = 0.1

interface Placed {
  /** Its place in one of the two lists. */
  readonly at: number
  readonly stream?: string | null
}
type Pair = readonly [old: Placed, entry: Placed]

/** Between which known ones an old row stood, and an entry stands. */
export class Neighbours {
  readonly #oldOf: Int32Array
  readonly #userOrders: readonly number[]
  /** Of the known entries. */
  #places: number[] | null = null
  #orders: number[] = []
  #sortedOrders: number[] = []
  /** Where an old row stood: the user may have moved many, and others came later. */
  #orderOf = (old: number) => old

  constructor(userOrders: readonly number[], oldOf: Int32Array) {
    this.#userOrders = userOrders
    this.#oldOf = oldOf
  }

  /** More are known since the last time. */
  lookAgain() {
    this.#places = null
  }

  readonly compareOlds = (a: Placed, b: Placed): number => {
    this.#look()
    return this.#orderOf(a.at) - this.#orderOf(b.at)
  }

  ofOld({ at }: Placed): string | null {
    this.#look()
    return between(this.#sortedOrders, firstFrom(this.#sortedOrders, this.#orderOf(at)))
  }

  ofEntry({ at }: Placed): string | null {
    const places = this.#look()
    return between(this.#orders, firstFrom(places, at))
  }

  #look(): readonly number[] {
    if (this.#places) return this.#places
    this.#places = []
    const known: number[] = []
    for (let place = 0; place < this.#oldOf.length; place++) {
      if (this.#oldOf[place]! < 0) continue
      this.#places.push(place)
      known.push(this.#oldOf[place]!)
    }
    // Several may share a place. Both numbers find room in one.
    const placeOf = (old: number) => (this.#userOrders[old] ?? 0) * 2 ** 32 + old
    const orders = known.map(placeOf)
    const isByArrival = countAscending(known) > countAscending(orders)
    this.#orderOf = isByArrival ? (old) => old : placeOf
    this.#orders = isByArrival ? known : orders
    // In another order, neighbours tell nothing.
    if (countAscending(this.#orders) < known.length * orderedShare) this.#orders = []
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
  readonly #stayUnlessKnown: boolean
  /** By the places of entries that are known; NaN where numbers can't be compared. */
  readonly #moves: Map<number, number>
  #places: readonly number[]

  /** In `unmoved` places of the new list nothing has; they are sorted. */
  constructor(unmoved: readonly number[], stayUnlessKnown: boolean) {
    this.#stayUnlessKnown = stayUnlessKnown
    this.#places = unmoved
    this.#moves = new Map(unmoved.map((place) => [place, 0]))
  }

  get areUnknown(): boolean {
    return this.#moves.size === 0
  }

  get haveMoved(): boolean {
    const moved = this.#moves.values().filter((move) => move !== 0)
    return [...moved].length > this.#moves.size * renumberedShare
  }

  learn(pairs: readonly Pair[]) {
    if (pairs.length === 0) return
    for (const [{ stream: old }, { stream, at }] of pairs) {
      if (old && stream) this.#moves.set(at, old === stream ? 0 : Number(stream) - Number(old))
    }
    this.#places = [...this.#moves.keys()].sort((a, b) => a - b)
  }

  /** The number that the entry had before, if those around it agree. */
  readonly findFormer = ({ at, stream }: Placed): string | null => {
    if (!stream) return null
    const next = firstFrom(this.#places, at)
    const around = this.#places
      .slice(Math.max(0, next - mostAround), next + mostAround)
      .map((place) => this.#moves.get(place)!)
    if (around.length === 0) return this.#stayUnlessKnown ? stream : null
    const [move] = around.toSorted((a, b) => a - b).slice(around.length >> 1)
    if (around.filter((other) => other === move).length < around.length * agreeingShare) return null
    return move === 0 ? stream : String(Number(stream) - move!)
  }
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
