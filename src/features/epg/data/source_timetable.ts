/** A programme's times in seconds since 1970, as the database keeps them. */
export interface Slot {
  start: number
  /** Null if the source names no end. */
  stop: number | null
}

type Placed<S> = S & { stop: number }

/** The times of programmes that don't overlap, in order. Two lists of numbers, because a guide has millions of them. */
export interface Times {
  starts: number[]
  stops: number[]
}

/**
 * Decides which programmes of a source are kept for one channel, and when each ends. A programme ends at the latest
 * where the next one begins, so it is decided only once the next one is known. `taken` holds the times for which
 * earlier sources have given a programme.
 */
export class SourceTimetable<S extends Slot> {
  readonly #taken: Times
  readonly #onShortened: (start: number, stop: number) => void
  /** The times of all programmes that the source has sent. For those that aren't kept, `stop` equals `start`. */
  readonly #own: Times = { starts: [], stops: [] }
  #latest: S | null = null
  /** How many programmes were left out because their time was taken. */
  refused = 0

  /** `onShortened` is called when a programme that `add` has already returned must end earlier. */
  constructor(taken: Times, onShortened: (start: number, stop: number) => void) {
    this.#taken = taken
    this.#onShortened = onShortened
  }

  /**
   * Adds a programme. Returns the programme whose end is now known, often the one before `slot`, or null if there is
   * none to keep.
   */
  add(slot: S): Placed<S> | null {
    const { starts, stops } = this.#own
    const { start } = slot
    const index = firstFrom(starts, start)
    const next = starts[index]
    if (next === start) {
      this.refused++
      return null
    }
    insert(this.#own, start, start)
    if (next === undefined) {
      const latest = this.#latest
      this.#latest = slot
      return latest && this.#place(latest, index - 1, start)
    }
    if (index > 0 && stops[index - 1]! > start) {
      stops[index - 1] = start
      this.#onShortened(starts[index - 1]!, start)
    }
    return this.#place(slot, index, next)
  }

  /** Decides the source's last programme, and returns it if it is kept. Adds all times of the source to `taken`. */
  end(): Placed<S> | null {
    const { starts, stops } = this.#own
    // No programme follows the latest one, so it is left out unless the source tells when it ends.
    const placed = this.#latest && this.#place(this.#latest, starts.length - 1, Infinity)
    for (let own = 0; own < starts.length; own++) {
      if (stops[own]! > starts[own]!) insert(this.#taken, starts[own]!, stops[own]!)
    }
    return placed
  }

  #place(slot: S, index: number, nextStart: number): Placed<S> | null {
    const { start } = slot
    const stop = slot.stop === null || slot.stop <= start ? nextStart : Math.min(slot.stop, nextStart)
    if (stop === Infinity) return null
    const { starts, stops } = this.#taken
    const following = firstFrom(starts, start)
    if ((starts[following] ?? Infinity) < stop || (stops[following - 1] ?? 0) > start) {
      this.refused++
      return null
    }
    this.#own.stops[index] = stop
    slot.stop = stop
    return slot as Placed<S>
  }
}

/** The index of the first number that isn't lower than `lowest`. If all are lower, as is usual, the list's length. */
function firstFrom(numbers: readonly number[], lowest: number): number {
  let low = 0
  let high = numbers.length
  if (high > 0 && numbers[high - 1]! < lowest) return high
  while (low < high) {
    const middle = (low + high) >> 1
    if (numbers[middle]! < lowest) low = middle + 1
    else high = middle
  }
  return low
}

function insert({ starts, stops }: Times, start: number, stop: number) {
  const index = firstFrom(starts, start)
  if (index === starts.length) {
    starts.push(start)
    stops.push(stop)
  } else {
    starts.splice(index, 0, start)
    stops.splice(index, 0, stop)
  }
}
