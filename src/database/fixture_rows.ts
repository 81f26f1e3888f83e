/** Rows for tests and samples, written as an import does: with the folded names by which the search finds them. */
import { foldForSearch } from '../core/text/fold.ts'
import { ChannelDao } from './channel_dao.ts'
import type { Connection } from './connection.ts'
import { insertRows } from './row_writes.ts'
import { movies, series, type NewChannel, type NewMovie, type NewSeries } from './schema.ts'

const folded = <R extends object>(rows: readonly R[], nameOf: (row: R) => string) =>
  rows.values().map((row) => ({ ...row, nameFolded: foldForSearch(nameOf(row)) }))

export const insertChannels = (db: Connection, rows: readonly Omit<NewChannel, 'nameFolded'>[]) =>
  new ChannelDao(db).insertChannels(rows)

export const insertMovies = (db: Connection, rows: readonly Omit<NewMovie, 'nameFolded'>[]) =>
  insertRows(
    db,
    movies,
    folded(rows, ({ title }) => title),
  )

export const insertSeries = (db: Connection, rows: readonly Omit<NewSeries, 'nameFolded'>[]) =>
  insertRows(
    db,
    series,
    folded(rows, ({ name }) => name),
  )
