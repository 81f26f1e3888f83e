import type { Connection } from './connection.ts'
import type { AnyReplacement, Row } from './replacement.ts'

/** Gives marks back to rows that had been missing. What the user has meanwhile done to their successors wins. */
export class ReturningMarks {
  readonly #keys: readonly string[]
  readonly #uniqueKey: string | undefined
  /** The values of the unique mark that rows in the list have. They can't be given back to another row. */
  readonly #taken = new Set<unknown>()

  constructor(db: Connection, { table, scope, marks = [], uniqueMark }: AnyReplacement, goneIds: readonly number[]) {
    this.#keys = marks
    this.#uniqueKey = uniqueMark
    if (!uniqueMark) return
    const { name } = table.columns[uniqueMark]!
    const used = `SELECT "${name}", id FROM ${table.name} WHERE playlist_id = ? AND "${name}" IS NOT NULL`
    const gone = new Set(goneIds)
    for (const [value, id] of db.values(used, [scope.playlistId])) if (!gone.has(id as number)) this.#taken.add(value)
  }

  /** Returns the marks for a row: those that it has at present, or else those of its old rows, the latest first. */
  merge(present: Row, before: readonly Row[]): Row {
    const marks = this.#keys.map((key) => {
      if (isSet(present[key])) return [key, present[key]]
      const found = before.map((row) => row[key]).find((value) => isSet(value) && !this.#isTaken(key, value))
      if (key === this.#uniqueKey) this.#taken.add(found)
      return [key, found ?? (key === this.#uniqueKey ? null : before[0]![key])]
    })
    return Object.fromEntries(marks) as Row
  }

  #isTaken = (key: string, value: unknown) => key === this.#uniqueKey && this.#taken.has(value)
}

function isSet(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return Boolean(value)
  return value instanceof Date || Object.keys(value).length > 0
}
