import { foldForSearch } from '../core/text/fold.ts'
import type { Connection } from './connection.ts'
import { insertRows } from './row_writes.ts'
import { movies, type MovieRow, type NewMovie } from './schema.ts'
import { pick, type RecordOf, type Rows } from './table.ts'
import { TitleDao } from './title_dao.ts'

const artworkColumns = pick(movies, 'id', 'categoryId', 'posterUrl', 'coverBigUrl')
export type MovieArtwork = RecordOf<typeof artworkColumns>

export class MovieDao extends TitleDao {
  readonly #db: Connection

  constructor(db: Connection) {
    super(db, 'movies')
    this.#db = db
  }

  findMovieById(id: number): MovieRow | null {
    return this.#db.select(movies.columns, 'FROM movies WHERE id = ?', [id]).first() ?? null
  }

  countMovies(playlistId: number): number {
    return this.#db.values('SELECT count(*) FROM movies WHERE playlist_id = ?', [playlistId])[0]![0] as number
  }

  /** Movies with a poster or cover, in the provider's order. */
  listMoviesWithArtwork(playlistId: number, limit: number): Rows<MovieArtwork> {
    return this.#db.select(
      artworkColumns,
      `FROM movies WHERE playlist_id = ? AND (poster_url <> '' OR cover_big_url <> '')
       ORDER BY sort_order, id LIMIT ?`,
      [playlistId, limit],
    )
  }

  /** The best rated first; unrated ones are left out. */
  listTopRatedMovies(playlistId: number, limit: number): Rows<MovieArtwork> {
    return this.#db.select(
      artworkColumns,
      `FROM movies WHERE playlist_id = ? AND CAST(rating AS REAL) > 0
       ORDER BY CAST(rating AS REAL) DESC LIMIT ?`,
      [playlistId, limit],
    )
  }

  insertMovies(rows: readonly Omit<NewMovie, 'nameFolded'>[]) {
    insertRows(
      this.#db,
      movies,
      rows.values().map((row) => ({ ...row, nameFolded: foldForSearch(row.title) })),
    )
  }
}
