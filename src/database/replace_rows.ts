import type { Connection } from './connection.ts'
import { createIndexes, dropIndexes, isIndexed } from './indexes.ts'
import { insertRows } from './row_writes.ts'
import { bindable, toSqlite, type NewRow, type RowOf, type Table } from './table.ts'

/** How the entries of a provider's new list become rows, and are known again among the old ones. */
export interface Replacement<T extends Table, Entry> {
  table: T
  /** The list replaces all rows with these values, and its own rows get them. */
  scope: Partial<RowOf<T>>
  /** Called again whenever the row is needed: a list of rows would take more memory than the entries. */
  rowOf: (entry: Entry, index: number) => Omit<NewRow<T>, 'playlistId' | 'kind'>
  /** The column with the provider's id. Several rows may share it. */
  idColumn: keyof RowOf<T>
  /** Tells such rows apart. */
  ownStream?: (row: Partial<RowOf<T>>) => string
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
export async function replaceRows<T extends Table, Entry>(
  db: Connection,
  replacement: Replacement<T, Entry>,
  entries: readonly Entry[],
): Promise<number> {
  return withLargeCache(db, async () => {
    // Inside, rows of any table are handled alike.
    const comparison = new Comparison(db, replacement as unknown as AnyReplacement, entries)
    await comparison.run()
    await writeDifferences(db, comparison)
    return comparison.inserts.length
  })
}

/**
 * For many writes in one transaction. With SQLite's usual 2 MB every other page of the indexes would be written and read
 * again: that takes up to twice as long.
 */
export async function withLargeCache<T>(db: Connection, work: () => Promise<T> | T): Promise<T> {
  const [[cacheSize]] = db.values('PRAGMA cache_size') as [[number]]
  db.exec('PRAGMA cache_size = -65536')
  try {
    return await work()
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

type Row = Record<string, unknown>
type AnyReplacement = Omit<Replacement<Table, unknown>, 'rowOf'> & { rowOf: (entry: unknown, index: number) => Row }

async function writeDifferences(db: Connection, { replacement, inserts, updates, deletes, newRow }: Comparison) {
  const { table, beforeDeletes } = replacement
  let indexedWrites = inserts.length + deletes.length
  for (const { keys, rows } of updates.values()) {
    if (keys.some((key) => isIndexed(table, key))) indexedWrites += rows.length
  }
  const total = db.values(`SELECT count(*) FROM ${table.name}`)[0]![0] as number
  const rebuildsIndexes = indexedWrites * rebuildGain > total + inserts.length

  const deleteOld = () =>
    inGroups(deletes, (ids) => db.run(`DELETE FROM ${table.name} WHERE id IN (SELECT value FROM json_each(?))`, [ids]))
  if (rebuildsIndexes) dropIndexes(db, table)
  for (const { keys, rows } of updates.values()) {
    const assignments = keys.map((key) => `"${table.columns[key]!.name}" = ?`).join(', ')
    await inGroups(rows, (group) => db.runMany(`UPDATE ${table.name} SET ${assignments} WHERE id = ?`, group))
  }
  await inGroups(inserts, (group) => insertRows(db, table, group.values().map(newRow)))
  if (!beforeDeletes) await deleteOld()
  if (rebuildsIndexes) createIndexes(db, table)
  if (beforeDeletes) {
    await beforeDeletes(deletes)
    await deleteOld()
  }
}

/** Rows of which the same columns change. The last of a row's values is its id. */
interface Update {
  keys: string[]
  rows: unknown[][]
}

/** What has to be written so that the table agrees with the new list. */
class Comparison {
  /** Places in the list of entries. */
  inserts: readonly number[] = []
  /** Ids. */
  deletes: readonly number[] = []
  /** By their columns. */
  readonly updates = new Map<string, Update>()
  readonly replacement: AnyReplacement
  readonly #db: Connection
  readonly #entries: readonly unknown[]
  readonly #marks: readonly string[]
  readonly #providersColumns: string[]
  /** What the user did with rows of the same provider's id. */
  readonly #edits = new Map<unknown, Row>()

  constructor(db: Connection, replacement: AnyReplacement, entries: readonly unknown[]) {
    this.#db = db
    this.replacement = replacement
    this.#entries = entries
    this.#marks = (replacement.marks ?? []) as readonly string[]
    const kept = new Set(['id', ...this.#marks, ...(replacement.keepsOrder ? ['sortOrder'] : [])])
    this.#providersColumns = Object.keys(replacement.table.columns).filter((key) => !kept.has(key))
  }

  readonly newRow = (index: number): Row => {
    const row = this.#rowAt(index)
    return { ...row, ...this.replacement.scope, ...this.#edits.get(this.#providersId(row)) }
  }

  async run() {
    const { table, scope, ownStream } = this.replacement
    this.inserts = Array.from(this.#entries, (_, index) => index)
    const conditions = Object.keys(scope).map((key) => `"${table.columns[key]!.name}" = ?`)
    const inScope = `FROM ${table.name} WHERE ${conditions.join(' AND ')}`
    const oldIds = this.#db.values(`SELECT id ${inScope} ORDER BY id`, Object.values(scope))
    this.deletes = oldIds.map(([id]) => id as number)
    if (oldIds.length === 0) return

    // Several channels can share an address, too.
    await this.#match(ownStream ? (row) => `${ownStream(row)}\n${String(this.#providersId(row))}` : this.#providersId)
    if (this.inserts.length === 0) return
    // The rest may be further or changed streams of a known channel: they take over what the user did with that.
    const idColumn = this.replacement.idColumn as string
    const place = this.replacement.keepsOrder ? ['sortOrder'] : []
    const related = this.#db.select(
      Object.fromEntries([idColumn, ...this.#marks, ...place].map((key) => [key, table.columns[key]!])),
      `${inScope} AND "${table.columns[idColumn]!.name}" IN (SELECT value FROM json_each(?)) ORDER BY id`,
      [...Object.values(scope), [...new Set(this.inserts.map((index) => this.#providersId(this.#rowAt(index))))]],
    )
    for (const row of related as Iterable<Row>) {
      const known = this.#edits.get(row[idColumn]) ?? {}
      for (const key of this.#marks) if (isSet(row[key])) known[key] = row[key]
      for (const key of place) known[key] = row[key]
      this.#edits.set(row[idColumn], known)
    }
    await this.#match(this.#providersId)
  }

  /** Finds old rows for the entries that have none yet, in the order of both, and notes what changes. */
  async #match(identity: (row: Row) => unknown) {
    // Entries with the same identity form a chain; its first one waits for the next old row.
    const waiting = new Map<unknown, number>()
    const nextInChain = new Int32Array(this.#entries.length)
    for (const index of this.inserts.toReversed()) {
      const key = identity(this.#rowAt(index))
      nextInChain[index] = waiting.get(key) ?? -1
      waiting.set(key, index)
    }
    const isMatched = new Uint8Array(this.#entries.length)
    const gone: number[] = []
    await inGroups(this.deletes, (ids) => {
      const { table } = this.replacement
      const wanted = `FROM ${table.name} WHERE id IN (SELECT value FROM json_each(?)) ORDER BY id`
      for (const old of this.#db.select(table.columns, wanted, [ids]) as Iterable<Row>) {
        const key = identity(old)
        const index = waiting.get(key) ?? -1
        if (index < 0) {
          gone.push(old['id'] as number)
          continue
        }
        waiting.set(key, nextInChain[index]!)
        isMatched[index] = 1
        this.#noteChanges(old, this.#rowAt(index))
      }
    })
    this.inserts = this.inserts.filter((index) => !isMatched[index])
    this.deletes = gone
  }

  #noteChanges(old: Row, row: Row) {
    const keys: string[] = []
    const values: unknown[] = []
    const compare = (key: string, value: unknown) => {
      if (value === undefined) return
      const { kind } = this.replacement.table.columns[key]!
      const stored = toSqlite(bindable(kind, value))
      if (stored === toSqlite(bindable(kind, old[key]))) return
      keys.push(key)
      values.push(stored)
    }
    for (const key of this.#providersColumns) compare(key, row[key])
    const edits = this.#edits.get(this.#providersId(row))
    if (edits) for (const key of this.#marks) compare(key, edits[key])
    if (keys.length === 0) return
    values.push(old['id'])
    const signature = keys.join()
    const alike = this.updates.get(signature)
    if (alike) alike.rows.push(values)
    else this.updates.set(signature, { keys, rows: [values] })
  }

  #rowAt(index: number): Row {
    return this.replacement.rowOf(this.#entries[index], index)
  }

  readonly #providersId = (row: Row): unknown => row[this.replacement.idColumn as string]
}

function isSet(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return Boolean(value)
  return value instanceof Date || Object.keys(value).length > 0
}
