import type { RecordOf, Rows, Shape } from './table.ts'

export type SqlValue = unknown

/**
 * One open connection, as access objects and migrations use it. Everything is synchronous and runs in the thread that
 * owns the connection. Values are bound by `toSqlite`, so dates, flags and lists may be given as they are.
 */
export interface Connection {
  /** Runs `SELECT <columns of the shape> <rest>`: `select(pick(channels, 'id'), 'FROM channels WHERE …', [7])`. */
  select<S extends Shape>(shape: S, rest: string, values?: readonly SqlValue[]): Rows<RecordOf<S>>
  /** Runs any query and returns its rows as bare arrays of SQLite's values. */
  values(sql: string, values?: readonly SqlValue[]): unknown[][]
  /** Runs one statement with values. `changes` doesn't count the rows that cascades have changed. */
  run(sql: string, values?: readonly SqlValue[]): { changes: number; lastInsertRowid: number }
  /** Runs one statement for each of many rows, and prepares it once. */
  runMany(sql: string, rows: Iterable<readonly SqlValue[]>): void
  /** Runs statements without values, separated by ";". */
  exec(sql: string): void
  /** Runs the action inside a transaction, or directly when one is already open. */
  transaction<T>(action: () => T): T
  readonly inTransaction: boolean
  /** The size of the cache for large writes: smaller on a full disk, to which the whole cache is written in the end. */
  readonly largeCacheBytes: number
}
