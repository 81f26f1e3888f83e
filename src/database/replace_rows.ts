import type { Connection } from './connection.ts'
import { createIndexes, dropIndexes, isIndexed } from './indexes.ts'
import { insertRows } from './row_writes.ts'
import { bindable, toSqlite, type NewRow, type RowOf, type Table } from './table.ts'

/** How the rows of a provider's new list are known again among the old ones. */
export interface Replacement<T extends Table> {
  table: T
  /** The list replaces all rows that have these values. */
  scope: Partial<RowOf<T>>
  /** The column with the provider's id. Several rows may share it. */
  idColumn: keyof RowOf<T>
  /** Tells such rows apart. */
  ownStream?: (row: RowOf<T>) => string
  /** What the user decides about a row: it stays, whatever the new list says. */
  marks?: readonly (keyof RowOf<T>)[]
  /** Rows that come back keep their place in the user's order, too. */
  keepsOrder?: boolean
  /** Runs once the new rows are there, and those that don't come back not yet gone: it gets their ids. */
  beforeDeletes?: (gone: readonly number[]) => Promise<void>
}

/**
 * Puts a provider's new list in the place of the old one; answers how many rows are new. A row that comes back keeps its
 * id, so that open pages, recordings and episodes still find it. Only what changed is written, and what a new row leaves
 * out stays as it was.
 *
 * Runs inside a transaction, and pauses at times so that the thread can answer others.
 */
export async function replaceRows<T extends Table>(
  db: Connection,
  replacement: Replacement<T>,
  rows: readonly NewRow<T>[],
): Promise<number> {
  // With SQLite's usual 2 MB every second page would be written and read again: that takes twice as long.
  const [[cacheSize]] = db.values('PRAGMA cache_size') as [[number]]
  db.exec('PRAGMA cache_size = -65536')
  try {
    // Inside, rows of any table are handled alike.
    const comparison = new Comparison(db, replacement as unknown as Replacement<Table>)
    const { inserts, deletes } = await comparison.compare(rows as readonly Row[])
    await writeDifferences(db, replacement, inserts as readonly NewRow<T>[], [...comparison.updates.values()], deletes)
    return inserts.length
  } finally {
    db.exec(`PRAGMA cache_size = ${cacheSize}`)
  }
}

/** Lets the thread answer what has come in meanwhile. */
export function yieldToEventLoop(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve))
}

/** Writing a row into its indexes takes this many times as long as its share of making them anew. */
const rebuildGain = 2
const groupSize = 5000

async function inGroups<V>(values: readonly V[], work: (group: V[]) => void) {
  for (let start = 0; start < values.length; start += groupSize) {
    work(values.slice(start, start + groupSize))
    await yieldToEventLoop()
  }
}

async function writeDifferences<T extends Table>(
  db: Connection,
  { table, beforeDeletes }: Replacement<T>,
  inserts: readonly NewRow<T>[],
  updates: readonly Update[],
  deletes: readonly number[],
) {
  let indexedWrites = inserts.length + deletes.length
  for (const { keys, rows } of updates) if (keys.some((key) => isIndexed(table, key))) indexedWrites += rows.length
  const total = db.values(`SELECT count(*) FROM ${table.name}`)[0]![0] as number
  const rebuildsIndexes = indexedWrites * rebuildGain > total + inserts.length

  const deleteOld = () =>
    inGroups(deletes, (ids) => db.run(`DELETE FROM ${table.name} WHERE id IN (SELECT value FROM json_each(?))`, [ids]))
  if (rebuildsIndexes) dropIndexes(db, table)
  for (const { keys, rows } of updates) {
    const assignments = keys.map((key) => `"${table.columns[key]!.name}" = ?`).join(', ')
    await inGroups(rows, (group) => db.runMany(`UPDATE ${table.name} SET ${assignments} WHERE id = ?`, group))
  }
  await inGroups(inserts, (group) => insertRows(db, table, group))
  if (!beforeDeletes) await deleteOld()
  if (rebuildsIndexes) createIndexes(db, table)
  if (beforeDeletes) {
    await beforeDeletes(deletes)
    await deleteOld()
  }
}

type Row = Record<string, unknown>
type Identity = (row: Row) => unknown

/** Rows of which the same columns change. The last of a row's values is its id. */
interface Update {
  keys: string[]
  rows: unknown[][]
}

class Comparison {
  /** By their columns. */
  readonly updates = new Map<string, Update>()
  readonly #db: Connection
  readonly #replacement: Replacement<Table>
  readonly #marks: readonly string[]
  readonly #providersColumns: string[]

  constructor(db: Connection, replacement: Replacement<Table>) {
    this.#db = db
    this.#replacement = replacement
    this.#marks = (replacement.marks ?? []) as readonly string[]
    const kept = new Set(['id', ...this.#marks, ...(replacement.keepsOrder ? ['sortOrder'] : [])])
    this.#providersColumns = Object.keys(replacement.table.columns).filter((key) => !kept.has(key))
  }

  async compare(rows: readonly Row[]): Promise<{ inserts: readonly Row[]; deletes: readonly number[] }> {
    const { table, scope, idColumn, ownStream } = this.#replacement
    const conditions = Object.keys(scope).map((key) => `"${table.columns[key]!.name}" = ?`)
    const inScope = `FROM ${table.name} WHERE ${conditions.join(' AND ')}`
    const oldIds = this.#db.values(`SELECT id ${inScope} ORDER BY id`, Object.values(scope))
    if (oldIds.length === 0) return { inserts: rows, deletes: [] }

    const providersId: Identity = (row) => row[idColumn as string]
    const exactly: Identity = ownStream ? (row) => `${String(providersId(row))}\n${ownStream(row)}` : providersId
    const same = await this.#match(
      rows,
      oldIds.map(([id]) => id as number),
      exactly,
    )

    // The rest may be further or changed streams of a known channel: they take over what the user did with that.
    const edits = new Map<unknown, Row>()
    const related = this.#db.select(
      Object.fromEntries([idColumn as string, ...this.#marks].map((key) => [key, table.columns[key]!])),
      `${inScope} AND "${table.columns[idColumn as string]!.name}" IN (SELECT value FROM json_each(?)) ORDER BY id`,
      [...Object.values(scope), [...new Set(same.rest.map(providersId))]],
    )
    for (const row of related as Iterable<Row>) {
      const known = edits.get(providersId(row)) ?? {}
      for (const key of this.#marks) if (isSet(row[key])) known[key] = row[key]
      edits.set(providersId(row), known)
    }
    const { rest, gone } = await this.#match(same.rest, same.gone, providersId, edits)
    return { inserts: rest.map((row) => ({ ...row, ...edits.get(providersId(row)) })), deletes: gone }
  }

  /** Finds the old row of each new one, in the order of both, and notes what changes. */
  async #match(rows: readonly Row[], oldIds: readonly number[], identity: Identity, edits?: Map<unknown, Row>) {
    const { table } = this.#replacement
    // Rows with the same identity form a chain; its first one waits for the next old row.
    const waiting = new Map<unknown, number>()
    const nextInChain = new Int32Array(rows.length)
    for (let i = rows.length - 1; i >= 0; i--) {
      const key = identity(rows[i]!)
      nextInChain[i] = waiting.get(key) ?? -1
      waiting.set(key, i)
    }
    const isMatched = new Uint8Array(rows.length)
    const gone: number[] = []
    await inGroups(rows.length > 0 ? oldIds : [], (ids) => {
      const page = this.#db.select(
        table.columns,
        `FROM ${table.name} WHERE id IN (SELECT value FROM json_each(?)) ORDER BY id`,
        [ids],
      )
      for (const old of page as Iterable<Row>) {
        const key = identity(old)
        const i = waiting.get(key) ?? -1
        if (i < 0) gone.push(old['id'] as number)
        else {
          waiting.set(key, nextInChain[i]!)
          isMatched[i] = 1
          this.#noteChanges(old, rows[i]!, edits?.get(key))
        }
      }
    })
    return { rest: rows.filter((_, i) => !isMatched[i]), gone: rows.length > 0 ? gone : oldIds }
  }

  #noteChanges(old: Row, row: Row, edits: Row = {}) {
    const keys: string[] = []
    const values: unknown[] = []
    const compare = (key: string, value: unknown) => {
      const { kind } = this.#replacement.table.columns[key]!
      const stored = toSqlite(bindable(kind, value))
      if (value === undefined || stored === toSqlite(bindable(kind, old[key]))) return
      keys.push(key)
      values.push(stored)
    }
    for (const key of this.#providersColumns) compare(key, row[key])
    for (const key in edits) compare(key, edits[key])
    if (keys.length === 0) return
    values.push(old['id'])
    const signature = keys.join()
    const alike = this.updates.get(signature)
    if (alike) alike.rows.push(values)
    else this.updates.set(signature, { keys, rows: [values] })
  }
}

function isSet(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return Boolean(value)
  return value instanceof Date || Object.keys(value).length > 0
}
