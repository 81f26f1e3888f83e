import { DatabaseSync, constants, type SQLInputValue, type StatementSync } from 'node:sqlite'
import { isDamagedDatabase } from '../../core/errors/sqlite_errors.ts'
import { foldForSearch } from '../../core/text/fold.ts'
import { rankName } from '../../core/text/searched_name.ts'
import type { Connection, SqlValue } from '../../database/connection.ts'
import { renewRows } from '../../database/live_list.ts'
import { Rows, toSqlite, type ColumnHeads, type RecordOf, type Shape } from '../../database/table.ts'

interface Prepared {
  readonly statement: StatementSync
  readonly reads: ReadonlySet<string>
  readonly writes: ReadonlySet<string>
}

/** What a query returned when it last ran, and what has been written since. */
export interface LastRun {
  readonly rows: Rows<unknown>
  readonly writes: ReadonlySet<string>
}

/**
 * `node:sqlite` as a `Connection`. It notes what each statement reads and writes, so that nobody has to list tables by
 * hand: SQLite names all of it to the authorizer when it prepares a statement, cascades included. "channels" stands for
 * rows that come or go, "channels.name" for a column of those that stay.
 */
export class SqliteConnection implements Connection {
  readonly database: DatabaseSync
  readonly #onDamage: () => void
  readonly #prepared = new Map<string, Prepared>()
  readonly #heads = new WeakMap<Shape, { heads: ColumnHeads; columns: readonly string[] }>()
  #collecting: { reads: Set<string>; writes: Set<string> } | null = null
  /** The tables and columns read since this set was last emptied. A watched query learns from it what it depends on. */
  readonly reads = new Set<string>()
  #writes = new Set<string>()
  /**
   * The last run of the watched query that runs again now, so that it reads only what may have changed. Otherwise null.
   */
  lastRun: LastRun | null = null
  #changesBefore = 0
  inTransaction = false
  largeCacheBytes = 64 * 1024 * 1024
  /** Called now and then while many rows are written. What it throws ends the write. */
  onManyRows: (() => void) | null = null
  /** Called after each commit that changed rows, with the tables and columns written. */
  onCommit: ((writes: readonly string[]) => void) | null = null

  /** `onDamage` is called when a statement needs a part of the file that is damaged. */
  constructor(path: string, onDamage = () => {}) {
    this.#onDamage = onDamage
    this.database = new DatabaseSync(path)
    // SQLite's own lower() leaves É and Ж as they are.
    this.database.function('lower_case', { deterministic: true }, (text) => String(text ?? '').toLowerCase())
    this.database.function('fold_for_search', { deterministic: true }, (text) => foldForSearch(String(text ?? '')))
    this.database.function('rank_name', { deterministic: true }, (text, name) => rankName(String(text), String(name)))
  }

  /**
   * Starts to note what statements read and write. Call it only after the schema is made, since it would slow that
   * down.
   */
  noteTables() {
    this.#prepared.clear()
    this.database.setAuthorizer((action, table, column) => {
      if (this.#collecting && table !== null) {
        const { reads, writes } = this.#collecting
        if (action === constants.SQLITE_READ) reads.add(table).add(`${table}.${column}`)
        else if (action === constants.SQLITE_UPDATE) writes.add(`${table}.${column}`)
        else if (action === constants.SQLITE_INSERT || action === constants.SQLITE_DELETE) writes.add(table)
      }
      return constants.SQLITE_OK
    })
  }

  select<S extends Shape>(shape: S, rest: string, values: readonly SqlValue[] = []): Rows<RecordOf<S>> {
    let known = this.#heads.get(shape)
    if (!known) {
      const entries = Object.entries(shape)
      known = {
        heads: entries.map(([name, column]) => [name, column.kind] as const),
        columns: entries.map(([, column]) => column.sql),
      }
      this.#heads.set(shape, known)
    }
    const { heads, columns } = known
    const query = (read: readonly string[]) => `SELECT ${read.join(', ')} ${rest}`
    const last = this.lastRun?.rows.heads === heads ? this.lastRun : null
    const changed = last && changedColumns(columns, last.writes)
    if (changed) {
      this.#prepare(query(columns)) // notes all columns, as the list still depends on those left out below
      const found = this.values(query(changed.map((i) => columns[i]!)), values)
      const rows = renewRows(last.rows.values, found, changed)
      if (rows) return new Rows(heads, rows)
    }
    return new Rows(heads, this.values(query(columns), values))
  }

  values(sql: string, values: readonly SqlValue[] = []): unknown[][] {
    // `all` reads to the end: a half-read query would keep this connection on old data.
    return this.#tellingDamage(() => this.#prepare(sql).statement.all(...bound(values)) as unknown as unknown[][])
  }

  run(sql: string, values: readonly SqlValue[] = []) {
    const { changes, lastInsertRowid } = this.#tellingDamage(() => this.#prepare(sql).statement.run(...bound(values)))
    return { changes: Number(changes), lastInsertRowid: Number(lastInsertRowid) }
  }

  runMany(sql: string, rows: Iterable<readonly SqlValue[]>) {
    this.#tellingDamage(() => {
      const { statement } = this.#prepare(sql)
      let count = 0
      for (const row of rows) {
        if (++count === 50 || count % 500 === 0) this.onManyRows?.()
        statement.run(...bound(row))
      }
    })
  }

  exec(sql: string) {
    this.#collecting = { reads: this.reads, writes: this.#writes }
    try {
      this.#tellingDamage(() => this.database.exec(sql))
    } finally {
      this.#collecting = null
    }
  }

  transaction<T>(action: () => T): T {
    if (this.inTransaction) return action()
    this.begin()
    try {
      const result = action()
      this.commit()
      return result
    } catch (error) {
      this.rollback()
      throw error
    }
  }

  begin() {
    this.exec('BEGIN IMMEDIATE')
    this.inTransaction = true
    this.#writes = new Set()
    this.#changesBefore = this.#totalChanges()
  }

  commit() {
    const changed = this.#totalChanges() !== this.#changesBefore
    this.exec('COMMIT')
    this.inTransaction = false
    const writes = this.#writes
    if (changed) this.onCommit?.([...writes].filter((name) => !name.includes('.') || !writes.has(name.split('.')[0]!)))
  }

  rollback() {
    this.inTransaction = false
    // After some errors, such as a full disk, SQLite has already rolled back.
    if (this.database.isTransaction) this.exec('ROLLBACK')
  }

  close() {
    this.#prepared.clear()
    this.database.close()
  }

  #tellingDamage<T>(action: () => T): T {
    try {
      return action()
    } catch (error) {
      if (isDamagedDatabase(error)) this.#onDamage()
      throw error
    }
  }

  #totalChanges() {
    return this.values('SELECT total_changes()')[0]![0] as number
  }

  #prepare(sql: string): Prepared {
    let prepared = this.#prepared.get(sql)
    if (!prepared) {
      this.#collecting = { reads: new Set(), writes: new Set() }
      try {
        const statement = this.database.prepare(sql)
        statement.setReturnArrays(true)
        prepared = { statement, ...this.#collecting }
      } finally {
        this.#collecting = null
      }
      if (this.#prepared.size >= 200) this.#prepared.delete(this.#prepared.keys().next().value!)
      this.#prepared.set(sql, prepared)
    }
    for (const name of prepared.reads) this.reads.add(name)
    for (const name of prepared.writes) this.#writes.add(name)
    return prepared
  }
}

const bound = (values: readonly SqlValue[]): SQLInputValue[] => values.map(toSqlite)

/**
 * Finds the columns that must be read again: the id, to know the rows by, and whatever may have changed. A row's own
 * columns change only if they are written, but those from a join or an expression may do so at any time. Null if rows
 * have no id, or if rows came or went: an id may then belong to another row.
 */
function changedColumns(columns: readonly string[], writes: ReadonlySet<string>): number[] | null {
  const id = columns.findIndex((column) => column.endsWith('."id"'))
  const table = columns[id]?.slice(1, -'"."id"'.length)
  if (table === undefined || writes.has(table)) return null
  const isKept = (column: string) => column.startsWith(`"${table}".`) && !writes.has(column.replaceAll('"', ''))
  return [id, ...columns.keys().filter((i) => i !== id && !isKept(columns[i]!))]
}
