import type { Connection } from './connection.ts'
import { bindable, type NewRow, type RowOf, type Table, type TableColumn } from './table.ts'

/** What an insert does if another row has the same unique key: it fails, does nothing, or replaces that row. */
export type InsertVerb = 'INSERT' | 'INSERT OR IGNORE' | 'INSERT OR REPLACE'

/** Adds one row and returns its id. */
export function insertRow<T extends Table>(
  db: Connection,
  table: T,
  row: NewRow<T>,
  verb: InsertVerb = 'INSERT',
): number {
  const { sql, valuesOf } = insertStatement(table, [row], verb)
  return db.run(sql, valuesOf(row)).lastInsertRowid
}

/** Adds many rows, some hundred at a time. If an iterator makes them one by one, they never fill the memory. */
export function insertRows<T extends Table>(db: Connection, table: T, rows: Iterable<NewRow<T>>) {
  let group: NewRow<T>[] = []
  const insertGroup = () => {
    const { sql, valuesOf } = insertStatement(table, group, 'INSERT')
    db.runMany(sql, group.values().map(valuesOf))
    group = []
  }
  for (const row of rows) if (group.push(row) === 500) insertGroup()
  if (group.length > 0) insertGroup()
}

/** Writes the given fields of one row. Null clears a field, and a field that isn't given stays as it is. */
export function updateRow<T extends Table>(db: Connection, table: T, id: number, changes: Partial<RowOf<T>>) {
  const entries = Object.entries(changes).filter(([, value]) => value !== undefined)
  if (entries.length === 0) return
  const columns = entries.map(([key]) => columnOf(table, key))
  const assignments = columns.map(({ name }) => `"${name}" = ?`).join(', ')
  const values = entries.map(([, value], i) => bindable(columns[i]!.kind, value))
  db.run(`UPDATE ${table.name} SET ${assignments} WHERE id = ?`, [...values, id])
}

/** Finds a column by its key, or throws. Keys may come from the page, and only names of columns may get into SQL. */
function columnOf(table: Table, key: string): TableColumn<unknown> {
  if (!Object.hasOwn(table.columns, key)) throw new Error(`${table.name} has no column ${key}`)
  return table.columns[key]!
}

/** Makes a statement for the columns that any of the rows has. With all columns, a bulk insert takes a tenth longer. */
function insertStatement(table: Table, rows: readonly object[], verb: InsertVerb) {
  const keys = new Set<string>()
  for (const row of rows) for (const key in row) keys.add(key)
  const columns = Object.entries(table.columns).filter(([key]) => keys.has(key))
  const names = columns.map(([, { name }]) => `"${name}"`)
  const values = columns.map(([, { defaultSql }]) => (defaultSql === undefined ? '?' : `coalesce(?, ${defaultSql})`))
  return {
    sql: `${verb} INTO ${table.name} (${names.join(', ')}) VALUES (${values.join(', ')})`,
    valuesOf: (row: object) => columns.map(([key, { kind }]) => bindable(kind, (row as Record<string, unknown>)[key])),
  }
}
