import type { RecordOf, Rows, Shape } from './table.ts'

export type SqlValue = unknown

/**
 * One open connection, as access objects and migrations use it. Everything is synchronous: it runs in the thread
 * that owns the connection. Values are bound by `toSqlite`, so dates, flags and lists may be given as they are.
 */
export interface Connection {
  /** `SELECT <columns of the shape> <rest>`: `select(pick(channels, 'id', 'name'), 'FROM channels WHERE …', [7])`. */
  select<S extends Shape>(shape: S, rest: string, values?: readonly SqlValue[]): Rows<RecordOf<S>>
  /** Any query, as bare arrays of SQLite's values. */
  values(sql: string, values?: readonly SqlValue[]): unknown[][]
  /** One statement with values. `changes` counts the rows that it changed itself, without cascades. */
  run(sql: string, values?: readonly SqlValue[]): { changes: number; lastInsertRowid: number }
  /** One statement for many rows; prepared once. */
  runMany(sql: string, rows: Iterable<readonly SqlValue[]>): void
  /** Statements without values, separated by ";". */
  exec(sql: string): void
  /** Runs the action inside a transaction, or directly when one is already open. */
  transaction<T>(action: () => T): T
  readonly inTransaction: boolean
  /** How much a large write may hold in memory: when it ends, the disk needs room for it. */
  readonly largeCacheBytes: number
}
