import { Rows, recordDecoder, type ColumnHeads } from './table.ts'

/**
 * A message about a watched query's result. Of a list, only changes are sent: the sender keeps the last rows and
 * compares by id. The receiver builds the new list from old rows and new ones, so records that didn't change stay the
 * same objects.
 */
export type ListMessage =
  /**
   * `value` is a result that is no list. For a list, its columns (`heads`) are sent once, and then for each change the
   * `steps` that make the new list. `done` marks the last steps of a change.
   */
  { value: unknown } | { heads: ColumnHeads } | { steps: ListStep[]; done: boolean }
/** Copies the old rows from index `from` up to, but not including, `to`, or adds a new row with these values. */
export type ListStep = { copy: [from: number, to: number] } | { row: readonly unknown[] }

export class ListSender {
  #heads = ''
  #rows: readonly (readonly unknown[])[] = []
  #value: string | undefined;

  /** Yields the messages that lead from the last result to this one, or none if nothing has changed. */
  *messages(result: unknown, rowsPerMessage: number): Generator<ListMessage> {
    if (!(result instanceof Rows)) {
      const text = JSON.stringify(result) ?? 'undefined'
      if (text === this.#value) return
      this.#value = text
      yield { value: result }
      return
    }
    const { heads, values } = result as Rows<unknown>
    const old = this.#rows
    const first = this.#heads === ''
    if (first) {
      this.#heads = JSON.stringify(heads)
      yield { heads }
    }
    this.#rows = values
    const idColumn = heads.findIndex(([name]) => name === 'id')
    const oldIndex = indexFinder(old, idColumn)
    let steps: ListStep[] = []
    let newRows = 0
    let changed = first || old.length !== values.length
    let copy: { copy: [number, number] } | null = null
    for (let i = 0; i < values.length; i++) {
      const row = values[i]!
      const at = oldIndex(row[idColumn], copy ? copy.copy[1] : i)
      if (at >= 0 && sameRow(old[at]!, row)) {
        if (copy && copy.copy[1] === at) copy.copy[1]++
        else steps.push((copy = { copy: [at, at + 1] }))
        changed ||= at !== i
        continue
      }
      copy = null
      changed = true
      steps.push({ row })
      if (++newRows % rowsPerMessage === 0) {
        yield { steps, done: false }
        steps = []
      }
    }
    if (changed) yield { steps, done: true }
  }
}

export class ListReceiver<T> {
  readonly #emit: (result: T) => void
  #decode: ((values: readonly unknown[]) => unknown) | null = null
  #records: unknown[] = []
  #next: unknown[] = []

  constructor(emit: (result: T) => void) {
    this.#emit = emit
  }

  receive(message: ListMessage) {
    if ('value' in message) return this.#emit(message.value as T)
    if ('heads' in message) {
      this.#decode = recordDecoder(message.heads)
      return
    }
    for (const step of message.steps) {
      if ('row' in step) this.#next.push(this.#decode!(step.row))
      else for (let i = step.copy[0]; i < step.copy[1]; i++) this.#next.push(this.#records[i])
    }
    if (!message.done) return
    this.#records = this.#next
    this.#next = []
    this.#emit(this.#records as T)
  }
}

/**
 * Puts new values into the old rows of a query. `found` is what the query gives now, but has only the columns at
 * `places`, the id first. Returns null if a row wasn't there before. Rows that didn't change stay the same objects.
 */
export function renewRows(
  old: readonly unknown[][],
  found: readonly unknown[][],
  places: readonly number[],
): unknown[][] | null {
  const oldIndex = indexFinder(old, places[0]!)
  const rows: unknown[][] = []
  let at = -1
  for (const values of found) {
    at = oldIndex(values[0], at + 1)
    if (at < 0) return null
    const row = old[at]!
    const isSame = places.every((place, i) => row[place] === values[i])
    rows.push(
      isSame ? row : row.map((value, place) => (places.includes(place) ? values[places.indexOf(place)] : value)),
    )
  }
  return rows
}

const scansBeforeMap = 16

/**
 * Makes a function that finds the old index of a row by its id. Most lists change in few places, so it first tries
 * `guess`, the index behind the last match, and then the next one, in case a row has left. After a few searches through
 * the whole list, it makes a map of all ids.
 */
function indexFinder(old: readonly (readonly unknown[])[], idColumn: number) {
  let byId: Map<unknown, number> | null = null
  let scans = 0
  return (id: unknown, guess: number): number => {
    if (idColumn < 0) return guess < old.length ? guess : -1
    if (old[guess]?.[idColumn] === id) return guess
    if (old[guess + 1]?.[idColumn] === id) return guess + 1
    if (scans++ < scansBeforeMap) return old.findIndex((one) => one[idColumn] === id)
    byId ??= new Map(old.map((one, i) => [one[idColumn], i]))
    return byId.get(id) ?? -1
  }
}

function sameRow(a: readonly unknown[], b: readonly unknown[]) {
  if (a === b) return true
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return false
  return true
}
