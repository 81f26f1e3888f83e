import { DatabaseSync, constants, type SQLInputValue, type StatementSync } from 'node:sqlite'
import { isDamagedDatabase } from '../../core/errors/sqlite_errors.ts'
import { foldForSearch } from '../../core/text/fold.ts'
import type { Connection, SqlValue } from '../../database/connection.ts'
import { renewRows } from '../../database/live_list.ts'
import { Rows, toSqlite, type ColumnHeads, type RecordOf, type Shape } from '../../database/table.ts'

interface Prepared {
  readonly statement: StatementSync
  readonly reads: ReadonlySet<string>
  readonly writes: ReadonlySet<string>
}

/** What a query gave when it last ran, and what has been written since. */
export interface LastRun {
  readonly rows: Rows<unknown>
  readonly writes: ReadonlySet<string>
}

/**
 * `node:sqlite` as a `Connection`. It notes what each statement reads and writes, cascades included: the authorizer names it
 * when the statement is prepared, so nobody has to list tables by hand. "channels" stands for rows that come or go,
 * "channels.name" for a column of those that stay.
 */
export class SqliteConnection implements Connection {
  readonly database: DatabaseSync
  readonly #onDamage: () => void
  readonly #prepared = new Map<string, Prepared>()
  readonly #heads = new WeakMap<Shape, { heads: ColumnHeads; columns: readonly string[] }>()
  #collecting: { reads: Set<string>; writes: Set<string> } | null = null
  /** What was read since it was last emptied; a watched query takes it from here. */
  readonly reads = new Set<string>()
  #writes = new Set<string>()
  /** Of the query that runs again: it reads only what may have changed. */
  lastRun: LastRun | null = null
  #changesBefore = 0
  inTransaction = false
  largeCacheBytes = 64 * 1024 * 1024
  /** Called now and then while many rows are written; it may fail the write. */
  onManyRows: (() => void) | null = null
  /** Told after each commit that changed rows, with what it wrote. */
  onCommit: ((writes: readonly string[]) => void) | null = null

  /** `onDamage` is told when the file can't be read where a statement needs it. */
  constructor(path: string, onDamage = () => {}) {
    this.#onDamage = onDamage
    this.database = new DatabaseSync(path)
    // SQLite's own lower() leaves É and Ж as they are.
    this.database.function('lower_case', { deterministic: true }, (text) => String(text ?? '').toLowerCase())
    this.database.function('fold_for_search', { deterministic: true }, (text) => foldForSearch(String(text ?? '')))
  }

  /** From here on statements tell what they read and write. Not while the schema is made: it would only slow that down. */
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
      this.#prepare(query(columns)) // whatever is left out now, the list still depends on it
      const found = this.values(query(changed.map((i) => columns[i]!)), values)
      const rows = renewRows(last.rows.values, found, changed)
      if (rows) return new Rows(heads, rows)
    }
    return new Rows(heads, this.values(query(columns), values))
  }

  values(sql: string, values: readonly SqlValue[] = []): unknown[][] {
    // `all` finishes the query: a half-read one would keep this connection on old data.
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
    // SQLite has already rolled back after some errors, such as a full disk.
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
 * Where the id stands, and what else has to be read when rows are known by it: a row's own columns stay as they are unless
 * they are written, but not what a join or an expression adds. None where rows have no id, or another may have theirs.
 */
function changedColumns(columns: readonly string[], writes: ReadonlySet<string>): number[] | null {
  const id = columns.findIndex((column) => column.endsWith('."id"'))
  const table = columns[id]?.slice(1, -'"."id"'.length)
  if (table === undefined || writes.has(table)) return null
  const isKept = (column: string) => column.startsWith(`"${table}".`) && !writes.has(column.replaceAll('"', ''))
  return [id, ...columns.keys().filter((i) => i !== id && !isKept(columns[i]!))]
}
