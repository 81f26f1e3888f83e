import type { Connection } from './connection.ts'
import { createIndexes, dropIndexes, isIndexed } from './indexes.ts'
import { insertRows } from './row_writes.ts'
import { bindable, toSqlite, type NewRow, type RowOf, type Table } from './table.ts'

/** How rows of a provider's new list are known again among the old ones. */
export interface Replacement<T extends Table> {
  table: T
  /** Which rows the list replaces. */
  scope: Partial<RowOf<T>> & { playlistId: number }
  /** The column with the provider's id. */
  idColumn: keyof RowOf<T> & string
  /** Tells rows apart that share the provider's id; without it they are known by their order. */
  ownStream?: (row: Partial<RowOf<T>>) => string | null
  /** What the user did with a row. It stays, whatever the new list says. */
  marks: readonly (keyof RowOf<T> & string)[]
}

/**
 * Puts a provider's new list in the place of the old one. A row that comes back keeps its id, so that what refers to it
 * (open pages, recordings, episodes) goes on; of its columns only those are written that changed, and fields that the
 * new row leaves out stay as they are. Answers how many rows are new.
 *
 * Run it inside a transaction. It pauses at times, so that the thread can answer others.
 */
export async function replaceRows<T extends Table>(
  db: Connection,
  replacement: Replacement<T>,
  rows: readonly NewRow<T>[],
  beforeDeletes?: () => Promise<void>,
): Promise<number> {
  const { inserts, updates, deletes } = await compareRows(db, replacement, rows)
  const { table } = replacement
  let indexedWrites = inserts.length + deletes.length
  for (const { columns, values } of updates.values()) {
    if (columns.some((column) => isIndexed(table, column))) indexedWrites += values.length
  }
  const [[total]] = db.values(`SELECT count(*) FROM ${table.name}`) as [[number]]
  const rebuildsIndexes = indexedWrites * rebuildGain > total + inserts.length
  if (rebuildsIndexes) dropIndexes(db, table)
  for (const { columns, values } of updates.values()) {
    const assignments = columns.map((column) => `"${table.columns[column]!.name}" = ?`).join(', ')
    await inGroups(values, (group) => db.runMany(`UPDATE ${table.name} SET ${assignments} WHERE id = ?`, group))
  }
  await inGroups(inserts, (group) => insertRows(db, table, group))
  if (!beforeDeletes) await deleteRows(db, table, deletes)
  if (rebuildsIndexes) createIndexes(db, table)
  if (beforeDeletes) {
    await beforeDeletes()
    await deleteRows(db, table, deletes)
  }
  return inserts.length
}
