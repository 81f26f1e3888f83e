/** How many answers are remembered. Most guides have fewer channels, and the ids of some would fill the memory. */
const mostRemembered = 100_000

/**
 * Finds the ids in the playlist that a guide's channel belongs to. Many lists write the guide's ids in other capitals,
 * or with a blank at an end. If the guide itself has an id as the playlist writes it, only that channel counts for it.
 */
export class ListedIds {
  readonly #byForm: ReadonlyMap<string, readonly string[]>
  /** The playlist's ids that the guide is known to have, too. */
  readonly #exact = new Set<string>()
  /** The playlist's ids that were given to a channel whose own id only resembles them. */
  readonly #lent = new Set<string>()
  /** Earlier answers, since a guide has hundreds of programmes for each channel. */
  readonly #answers = new Map<string, readonly string[]>()

  constructor(listed: Iterable<string>) {
    this.#byForm = Map.groupBy(listed, formOf)
  }

  find(id: string): readonly string[] {
    const known = this.#answers.get(id)
    if (known) return known
    const alike = this.#byForm.get(formOf(id)) ?? []
    if (alike.includes(id)) this.#exact.add(id)
    const found = alike.filter((listed) => listed === id || !this.#exact.has(listed))
    for (const listed of found) if (listed !== id) this.#lent.add(listed)
    if (this.#lent.delete(id) || this.#answers.size === mostRemembered) this.#answers.clear()
    this.#answers.set(id, found)
    return found
  }
}

const formOf = (id: string) => id.trim().toLowerCase()
