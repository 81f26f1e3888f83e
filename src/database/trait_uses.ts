import { streamNumber } from './channel_streams.ts'
import type { Traits } from './match_lists.ts'

/**
 * How many names may share a number or picture, as those of a film in several languages and qualities do. If more names
 * share it, it tells nothing: the picture stands for missing posters, or the number is the end of every address.
 */
export const mostSharing = 10

type Shared = 'stream' | 'guideId' | 'picture'

/** Tells how many names in a list share a number, a guide id or a picture. What many share tells nothing about one. */
export class TraitUses {
  readonly #list: readonly Traits[]
  readonly #some: readonly Traits[]
  #categories: ReadonlySet<unknown> | undefined
  /** For each value its name in the list, or a set of names if there are several. */
  readonly #names = new Map<Shared, Map<string, string | Set<string> | null>>()

  /** Only values that one of `some` has will be asked for. */
  constructor(list: readonly Traits[], some: readonly Traits[]) {
    this.#list = list
    this.#some = some
  }

  /** Whether the new list has anything in this category. */
  hasCategory(id: unknown): boolean {
    this.#categories ??= new Set(this.#list.map(({ categoryId }) => categoryId))
    return this.#categories.has(id)
  }

  /** Counts the names that have this value, up to one more than `mostSharing`. */
  countNames(trait: Shared, value: string): number {
    const names = this.#namesOf(trait).get(value)
    return typeof names === 'string' ? 1 : (names?.size ?? 0)
  }

  #namesOf(trait: Shared) {
    const known = this.#names.get(trait)
    if (known) return known
    const names = new Map<string, string | Set<string> | null>()
    this.#names.set(trait, names)
    const valueOf = trait === 'picture' ? pictureFile : (one: Traits) => one[trait]
    for (const one of this.#some) {
      const value = valueOf(one)
      if (value) names.set(value, null)
    }
    for (const one of this.#list) {
      const value = valueOf(one)
      const before = value ? names.get(value) : undefined
      if (before === undefined || before === one.name) continue
      if (before === null) names.set(value!, one.name)
      else if (typeof before === 'string') names.set(value!, new Set([before, one.name]))
      else if (before.size <= mostSharing) before.add(one.name)
    }
    return names
  }
}

/** The file's name in a picture's address. Servers and sizes, which stand before it, may change. */
export const pictureFile = ({ picture }: Traits) => picture && streamNumber(picture)
