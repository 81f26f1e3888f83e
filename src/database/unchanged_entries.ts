import type { Traits } from './match_lists.ts'

/** Finds the entries in which nothing has changed. Each entry is given to one old row only. */
export class UnchangedEntries {
  readonly #entries: readonly Traits[]
  readonly #isInAnyCategory: boolean
  /** Numbers that several entries share. In a list whose addresses hold no numbers, these may be thousands. */
  readonly #shared = new Set<Traits['stream']>()
  /** The first entry with each key. `#next` leads from there to other entries with this key, if there are any. */
  readonly #first = new Map<Traits['stream'], number>()
  readonly #next: Int32Array

  /** `places` are the indexes of the entries that may be given away. */
  constructor(entries: readonly Traits[], places: readonly number[], isInAnyCategory = false) {
    this.#entries = entries
    this.#isInAnyCategory = isInAnyCategory
    this.#next = new Int32Array(entries.length)
    const seen = new Set<Traits['stream']>()
    for (const place of places) {
      const { stream } = entries[place]!
      if (seen.has(stream)) this.#shared.add(stream)
      else seen.add(stream)
    }
    for (let i = places.length - 1; i >= 0; i--) {
      const place = places[i]!
      const key = this.#keyOf(entries[place]!)
      this.#next[place] = this.#first.get(key) ?? -1
      this.#first.set(key, place)
    }
  }

  /** Returns the index of an entry that is the same as the old row, or -1. */
  take(old: Traits): number {
    const key = this.#keyOf(old)
    let before = -1
    let place = this.#first.get(key) ?? -1
    while (place >= 0 && !this.#isSame(old, this.#entries[place]!)) {
      before = place
      place = this.#next[place]!
    }
    if (place < 0) return -1
    if (before < 0) this.#first.set(key, this.#next[place]!)
    else this.#next[before] = this.#next[place]!
    return place
  }

  /** Returns the number alone if no other entry has it. Making a text takes three times as long as that. */
  #keyOf({ stream, guideId, name, categoryId }: Traits) {
    if (!this.#shared.has(stream)) return stream
    return `${stream} ${guideId} ${this.#isInAnyCategory ? '' : categoryId}\n${name}`
  }

  #isSame(old: Traits, entry: Traits): boolean {
    if (old.name !== entry.name || old.stream !== entry.stream || old.guideId !== entry.guideId) return false
    return this.#isInAnyCategory || old.categoryId === entry.categoryId
  }
}

/** Pairs old rows and entries in which nothing has changed, or nothing but the category. */
export function pairUnchanged(olds: readonly Traits[], entries: readonly Traits[], oldOf: Int32Array) {
  for (const isInAnyCategory of [false, true]) {
    const places = openEntries(oldOf)
    const open = openOlds(olds, oldOf)
    if (places.length === 0 || open.length === 0) return
    const unchanged = new UnchangedEntries(entries, places, isInAnyCategory)
    for (const old of open) {
      const place = unchanged.take(olds[old]!)
      if (place >= 0) oldOf[place] = old
    }
  }
}

/**
 * Undoes pairs that may be wrong because of others with the same name. Returns the indexes of the entries that surely
 * have their old numbers.
 */
export function reopenDoubtful(olds: readonly Traits[], entries: readonly Traits[], oldOf: Int32Array): number[] {
  const paired = indexesOf(oldOf, (old) => old >= 0)
  if (paired.length === 0) return []
  const [openOnes, openPlaces] = [openOlds(olds, oldOf), openEntries(oldOf)]
  const openNames = new Set(openOnes.map((old) => olds[old]!.name))
  for (const place of openPlaces) openNames.add(entries[place]!.name)
  // Of several with one name, each may have taken the number of another.
  const names = new Set(openOnes.length > 0 && openPlaces.length > 0 ? openNames : [])
  // A channel from two servers, whose addresses end alike, may have taken the other one's place.
  for (const place of paired) {
    const { name, version } = entries[place]!
    if (olds[oldOf[place]!]!.version === version) continue
    if (openNames.has(name)) names.add(name)
    else openNames.add(name)
  }

  const doubtful = paired.filter((place) => names.has(entries[place]!.name))
  if (doubtful.length === 0) return paired
  const doubtfulNames = new Set(doubtful.map((place) => entries[place]!.name))
  const [before, now] = [countNames(olds, doubtfulNames), countNames(entries, doubtfulNames)]
  for (const place of doubtful) oldOf[place] = -1
  return paired.filter((place) => {
    const { name } = entries[place]!
    // If one of the lists has the name only once, the same number is no coincidence.
    return !doubtfulNames.has(name) || before.get(name) === 1 || now.get(name) === 1
  })
}

function countNames(list: readonly Traits[], names: ReadonlySet<string>): ReadonlyMap<string, number> {
  const counts = new Map<string, number>()
  for (const { name } of list) if (names.has(name)) counts.set(name, (counts.get(name) ?? 0) + 1)
  return counts
}

/** The indexes of the old rows that have no entry yet. */
export function openOlds(olds: readonly unknown[], oldOf: Int32Array): number[] {
  const isKnown = new Uint8Array(olds.length)
  for (const old of oldOf) if (old >= 0) isKnown[old] = 1
  return indexesOf(isKnown, (known) => known === 0)
}

/** The indexes of the entries that have no old row yet. */
export const openEntries = (oldOf: Int32Array) => indexesOf(oldOf, (old) => old < 0)

function indexesOf(values: ArrayLike<number>, isWanted: (value: number) => boolean): number[] {
  const indexes: number[] = []
  for (let i = 0; i < values.length; i++) if (isWanted(values[i]!)) indexes.push(i)
  return indexes
}
