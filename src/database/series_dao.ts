import { foldForSearch } from '../core/text/fold.ts'
import type { Connection } from './connection.ts'
import { insertRows } from './row_writes.ts'
import { episodes, series, type EpisodeRow, type NewEpisode, type NewSeries, type SeriesRow } from './schema.ts'

export class SeriesDao {
  readonly #db: Connection

  constructor(db: Connection) {
    this.#db = db
  }

  findSeriesById(id: number): SeriesRow | null {
    return this.#db.select(series.columns, 'FROM series WHERE id = ?', [id]).first() ?? null
  }

  insertSeries(rows: readonly Omit<NewSeries, 'nameFolded'>[]) {
    insertRows(
      this.#db,
      series,
      rows.values().map((row) => ({ ...row, nameFolded: foldForSearch(row.name) })),
    )
  }
}

export class EpisodeDao {
  readonly #db: Connection

  constructor(db: Connection) {
    this.#db = db
  }

  findEpisodeById(id: number): EpisodeRow | null {
    return this.#db.select(episodes.columns, 'FROM episodes WHERE id = ?', [id]).first() ?? null
  }

  insertEpisodes(rows: readonly NewEpisode[]) {
    insertRows(this.#db, episodes, rows)
  }
}
