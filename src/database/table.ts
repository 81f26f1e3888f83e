/**
 * Tables, their columns, and the conversion between SQLite's values and ours.
 *
 * A table is defined once (schema.ts); its row type, its SQL and the decoding of its columns follow from it.
 */

/** How a column's values are stored, and what they are read as. */
export type ColumnKind =
  | 'text' // string
  | 'integer' // number
  | 'real' // number
  | 'flag' // boolean, stored as 0 or 1
  | 'dateTime' // Date, stored as whole seconds since 1970
  | 'duration' // number of milliseconds, stored as microseconds
  | 'headerMap' // Record<string, string>, stored as a JSON object
  | 'textList' // string[], stored as a JSON array

export type HeaderMap = Record<string, string>

/** One column or expression of a query. `V` is the type as which its values are read. */
export interface Column<V> {
  readonly kind: ColumnKind
  /** What stands in the SELECT list: `"channels"."name"` or an expression. */
  readonly sql: string
  /** Only there for the type checker. */
  readonly value?: V
}

/** The columns of a query by the names that its records have. */
export type Shape = Readonly<Record<string, Column<unknown>>>
export type RecordOf<S extends Shape> = { -readonly [K in keyof S]: S[K] extends Column<infer V> ? V : never }

/** A column as a table's definition gives it; its name follows from its key. */
export interface ColumnDefinition<V, Optional extends boolean = boolean> {
  readonly kind: ColumnKind
  readonly nullable: boolean
  /** The default value as it stands in SQL after the word DEFAULT. */
  readonly defaultSql?: string
  /** The SQL that follows the default: PRIMARY KEY, REFERENCES or CHECK. */
  readonly constraint?: string
  /** Only there for the type checker, as `value` is. */
  readonly optional?: Optional
  readonly value?: V
}

export interface TableColumn<V, Optional extends boolean = boolean> extends Column<V>, ColumnDefinition<V, Optional> {
  readonly name: string
}

export interface Table<C extends Record<string, TableColumn<unknown>> = Record<string, TableColumn<unknown>>> {
  readonly name: string
  readonly columns: C
  readonly constraints: readonly string[]
}

/** A whole row of a table, as queries return it. */
export type RowOf<T extends Table> = RecordOf<T['columns']>

type OptionalKeys<C> = { [K in keyof C]: C[K] extends TableColumn<unknown, true> ? K : never }[keyof C]
/** What an insert must give: columns with a default, or that may be null, can be left out. */
export type NewRow<T extends Table> = Omit<RowOf<T>, OptionalKeys<T['columns']>> &
  Partial<Pick<RowOf<T>, OptionalKeys<T['columns']>>>

/** Defines a table; the columns' SQL names are their keys in snake_case. */
export function table<D extends Record<string, ColumnDefinition<unknown>>>(
  name: string,
  definitions: D,
  constraints: readonly string[] = [],
) {
  const columns = Object.entries(definitions).map(([key, definition]) => {
    const column = key.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
    const check = definition.kind === 'flag' ? { constraint: `CHECK ("${column}" IN (0, 1))` } : {}
    return [key, { ...definition, ...check, name: column, sql: `"${name}"."${column}"` }]
  })
  return { name, columns: Object.fromEntries(columns) as { [K in keyof D]: D[K] & NamedColumn }, constraints }
}

type NamedColumn = Pick<TableColumn<unknown>, 'name' | 'sql'>

const required = <V>(kind: ColumnKind): ColumnDefinition<V, false> => ({ kind, nullable: false })

export const text = required<string>('text')
export const integer = required<number>('integer')
export const flag = required<boolean>('flag')
export const dateTime = required<Date>('dateTime')
export const duration = required<number>('duration')
export const headerMap = required<HeaderMap>('headerMap')
export const textList = required<string[]>('textList')

export function orNull<V>(definition: ColumnDefinition<V>): ColumnDefinition<V | null, true> {
  return { ...definition, nullable: true } as ColumnDefinition<V | null, true>
}

export function withDefault<V>(definition: ColumnDefinition<V>, value: V): ColumnDefinition<V, true> {
  const stored = toSqlite(bindable(definition.kind, value))
  const defaultSql = typeof stored === 'string' ? `'${stored.replaceAll("'", "''")}'` : String(stored)
  return { ...definition, defaultSql } as ColumnDefinition<V, true>
}

/** Some of a table's columns, for a query that shows no more. */
export function pick<T extends Table, K extends keyof T['columns']>(table: T, ...keys: K[]): Pick<T['columns'], K> {
  return Object.fromEntries(keys.map((key) => [key, table.columns[key as string]])) as Pick<T['columns'], K>
}

/** A table's columns without some of them. */
export function omit<T extends Table, K extends keyof T['columns']>(table: T, ...keys: K[]): Omit<T['columns'], K> {
  return Object.fromEntries(
    Object.entries(table.columns).filter(([key]) => !keys.includes(key as K)),
  ) as unknown as Omit<T['columns'], K>
}

/** Turns one of our values into SQLite's. The value's type tells how, so nobody has to know its column. */
export function toSqlite(value: unknown): null | number | bigint | string | Uint8Array {
  if (typeof value === 'string' || typeof value === 'number') return value
  if (value === undefined || value === null) return null
  if (typeof value === 'boolean') return value ? 1 : 0
  if (value instanceof Date) return Math.floor(value.getTime() / 1000)
  return value instanceof Uint8Array || typeof value === 'bigint' ? value : JSON.stringify(value)
}

/** Prepares a column's value for `toSqlite`, which can't tell a duration from any other number. */
export function bindable(kind: ColumnKind, value: unknown) {
  return kind === 'duration' && typeof value === 'number' ? Math.round(value * 1000) : value
}

/** Reads one stored value. Damaged lists and maps read as empty: old files hold such rows. */
export function decodeColumn(kind: ColumnKind, value: unknown): unknown {
  if (value === null) return kind === 'headerMap' ? {} : kind === 'textList' ? [] : null
  switch (kind) {
    case 'text':
    case 'integer':
    case 'real':
      return value
    case 'flag':
      return value !== 0
    case 'dateTime':
      return new Date((value as number) * 1000)
    case 'duration':
      return (value as number) / 1000
    case 'headerMap':
      return decodeHeaderMap(value as string)
    case 'textList':
      return decodeTextList(value as string)
  }
}

/** Reads a stored header map. Anything but a JSON object reads as an empty map, and null values as "". */
export function decodeHeaderMap(text: string): HeaderMap {
  if (text === '{}') return {}
  const decoded = parseJson(text)
  if (typeof decoded !== 'object' || decoded === null || Array.isArray(decoded)) return {}
  return Object.fromEntries(Object.entries(decoded).map(([key, value]) => [key, value == null ? '' : textOf(value)]))
}

function decodeTextList(text: string): string[] {
  if (text === '[]') return []
  const decoded = parseJson(text)
  return Array.isArray(decoded) ? decoded.map(textOf) : []
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value))

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

export type ColumnHeads = readonly (readonly [name: string, kind: ColumnKind])[]

/**
 * The rows that a query has found, as SQLite's values. They become records only where they are used, so a list is sent
 * to the page as bare arrays and decoded there, a few rows at a time.
 */
export class Rows<T> implements Iterable<T> {
  readonly heads: ColumnHeads
  readonly values: unknown[][]

  constructor(heads: ColumnHeads, values: unknown[][]) {
    this.heads = heads
    this.values = values
  }

  get length() {
    return this.values.length
  }

  all(): T[] {
    return this.values.map(recordDecoder<T>(this.heads))
  }

  first(): T | undefined {
    return this.values.length === 0 ? undefined : recordDecoder<T>(this.heads)(this.values[0]!)
  }

  [Symbol.iterator](): Iterator<T> {
    return this.values.values().map(recordDecoder<T>(this.heads))
  }
}

/** Makes the function that turns a row's values into a record. */
export function recordDecoder<T>(heads: ColumnHeads): (values: readonly unknown[]) => T {
  const names = heads.map(([name]) => name)
  const kinds = heads.map(([, kind]) => (kind === 'text' || kind === 'integer' || kind === 'real' ? null : kind))
  return (values) => {
    const record: Record<string, unknown> = {}
    for (let i = 0; i < names.length; i++) {
      const kind = kinds[i]!
      record[names[i]!] = kind === null ? values[i] : decodeColumn(kind, values[i])
    }
    return record as T
  }
}
