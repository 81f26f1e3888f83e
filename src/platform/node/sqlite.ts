import { DatabaseSync, constants, type SQLInputValue, type StatementSync } from 'node:sqlite'
import { isDamagedDatabase } from '../../core/errors/sqlite_errors.ts'
import { foldForSearch } from '../../core/text/fold.ts'
import type { Connection, SqlValue } from '../../database/connection.ts'
import { Rows, toSqlite, type ColumnHeads, type RecordOf, type Shape } from '../../database/table.ts'

interface Prepared {
  readonly statement: StatementSync
  readonly reads: ReadonlySet<string>
  readonly writes: ReadonlySet<string>
}

/**
 * `node:sqlite` as a `Connection`. It notes which tables each statement reads and writes, cascades included: the
 * authorizer names them when the statement is prepared, so nobody has to list tables by hand.
 */
export class SqliteConnection implements Connection {
  readonly database: DatabaseSync
  readonly #onDamage: () => void
  readonly #prepared = new Map<string, Prepared>()
  readonly #heads = new WeakMap<Shape, { heads: ColumnHeads; list: string }>()
  #collecting: { reads: Set<string>; writes: Set<string> } | null = null
  /** Tables read since it was last emptied; a watched query takes them from here. */
  readonly tablesRead = new Set<string>()
  #tablesWritten = new Set<string>()
  #changesBefore = 0
  inTransaction = false
  largeCacheBytes = 64 * 1024 * 1024
  /** Called now and then while many rows are written; it may fail the write. */
  onManyRows: (() => void) | null = null
  /** Told after each commit that changed rows, with the tables that it wrote. */
  onCommit: ((tables: readonly string[]) => void) | null = null

  /** `onDamage` is told when the file can't be read where a statement needs it. */
  constructor(path: string, onDamage = () => {}) {
    this.#onDamage = onDamage
    this.database = new DatabaseSync(path)
    // SQLite's own lower() leaves É and Ж as they are.
    this.database.function('lower_case', { deterministic: true }, (text) => String(text ?? '').toLowerCase())
    this.database.function('fold_for_search', { deterministic: true }, (text) => foldForSearch(String(text ?? '')))
  }

  /** From here on statements tell their tables. Not while the schema is made: it would only slow that down. */
  noteTables() {
    this.#prepared.clear()
    this.database.setAuthorizer((action, table) => {
      if (this.#collecting && table !== null) {
        if (action === constants.SQLITE_READ) this.#collecting.reads.add(table)
        else if (
          action === constants.SQLITE_INSERT ||
          action === constants.SQLITE_UPDATE ||
          action === constants.SQLITE_DELETE
        )
          this.#collecting.writes.add(table)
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
        list: entries.map(([, column]) => column.sql).join(', '),
      }
      this.#heads.set(shape, known)
    }
    return new Rows(known.heads, this.values(`SELECT ${known.list} ${rest}`, values))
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
    this.#collecting = { reads: this.tablesRead, writes: this.#tablesWritten }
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
    this.#tablesWritten = new Set()
    this.#changesBefore = this.#totalChanges()
  }

  commit() {
    const changed = this.#totalChanges() !== this.#changesBefore
    this.exec('COMMIT')
    this.inTransaction = false
    if (changed) this.onCommit?.([...this.#tablesWritten])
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
    for (const table of prepared.reads) this.tablesRead.add(table)
    for (const table of prepared.writes) this.#tablesWritten.add(table)
    return prepared
  }
}

const bound = (values: readonly SqlValue[]): SQLInputValue[] => values.map(toSqlite)
