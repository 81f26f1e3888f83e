import type { ListRules, Traits } from './match_lists.ts'
import type { NewRow, RowOf, Table } from './table.ts'

/** How the entries of a provider's new list become rows, and how their old rows are found. */
export interface Replacement<T extends Table, Entry> {
  table: T
  /** The list replaces all rows that have these values. New rows get the same values. */
  scope: Partial<RowOf<T>> & { playlistId: number }
  /** Makes the row of an entry, anew whenever it is needed: a list of all rows would take much memory. */
  rowOf: (entry: Entry, index: number) => Omit<NewRow<T>, 'playlistId' | 'kind'>
  traitsOf: (row: Partial<RowOf<T>>) => Traits
  /** Set if `matchLists` has steps for this list alone. */
  listOf?: ListRules['listOf']
  /** The column of the names. If the table has folded names for search, they are made from it. */
  nameColumn?: 'name' | 'title'
  /** The columns of what the user decides about a row. A new list never changes them. */
  marks?: readonly (keyof RowOf<T>)[]
  /** The column among `marks` whose value no two rows may share, such as a channel's number. */
  uniqueMark?: keyof RowOf<T>
  /**
   * Whose order the rows keep. New lists never change the user's order. In the provider's order, rows get new places
   * only if the list has another order now. Without this field, `rowOf` says where each row stands.
   */
  keepsOrder?: 'users' | 'providers'
  /** Runs after new rows are written and before missing ones are deleted, and gets the ids of the missing ones. */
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
