import type { Traits } from './match_lists.ts'
import type { NewRow, RowOf, Table } from './table.ts'

/** How the entries of a provider's new list become rows, and are known again among the old ones. */
export interface Replacement<T extends Table, Entry> {
  table: T
  /** The list replaces all rows with these values, and its own rows get them. */
  scope: Partial<RowOf<T>> & { playlistId: number }
  /** Called again whenever the row is needed: a list of rows would take more memory than the entries. */
  rowOf: (entry: Entry, index: number) => Omit<NewRow<T>, 'playlistId' | 'kind'>
  traitsOf: (row: Partial<RowOf<T>>) => Traits
  /** See `ListRules`. */
  outlivesName?: boolean
  areNamesPlaces?: boolean
  /** Whose values tell the rows apart, as a rule. Where the table has folded names, they come from here. */
  nameColumn?: 'name' | 'title'
  /** The provider's number: rows that have the same one, and the same name, are copies in several categories. */
  copiesBy?: 'providerStreamId' | 'providerSeriesId'
  /** What the user decides about a row: it stays, whatever the new list says. */
  marks?: readonly (keyof RowOf<T>)[]
  /** The mark that no two rows may share. */
  uniqueMark?: keyof RowOf<T>
  /** Rows keep their places as long as they stand in this order. */
  keepsOrder?: 'users' | 'providers'
  /** Runs once the new rows are there, and those that don't come back not yet gone: it gets their ids. */
  beforeDeletes?: (gone: readonly number[]) => Promise<void>
}

export type Row = Record<string, unknown>
export type AnyReplacement = Omit<
  Replacement<Table, unknown>,
  'rowOf' | 'traitsOf' | 'scope' | 'marks' | 'uniqueMark'
> & {
  rowOf: (entry: unknown, place: number) => Row
  traitsOf: (row: Row) => Traits
  scope: Row & { playlistId: number }
  marks?: readonly string[]
  uniqueMark?: string
}
