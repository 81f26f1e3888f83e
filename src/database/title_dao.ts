import { whereTitleVisible } from './category_filters.ts'
import type { Connection } from './connection.ts'
import { copiesOf, eachOnce, identityOf } from './copies.ts'
import { movies, series } from './schema.ts'
import { pick, type RecordOf, type Rows } from './table.ts'

const movie = movies.columns
const show = series.columns

/** What lists show of films and series, under the same names for both. */
export const titleColumns = {
  movies: {
    id: movie.id,
    playlistId: movie.playlistId,
    categoryId: movie.categoryId,
    isAmongAdults: movie.isAmongAdults,
    providerId: movie.providerStreamId,
    title: movie.title,
    posterUrl: movie.posterUrl,
    coverBigUrl: movie.coverBigUrl,
    year: movie.year,
    rating: movie.rating,
    runtimeMin: movie.runtimeMin,
    genre: movie.genre,
    plot: movie.plot,
    addedAt: movie.addedAt,
  },
  series: {
    id: show.id,
    playlistId: show.playlistId,
    categoryId: show.categoryId,
    isAmongAdults: show.isAmongAdults,
    providerId: show.providerSeriesId,
    title: show.name,
    posterUrl: show.posterUrl,
    coverBigUrl: show.coverBigUrl,
    year: show.year,
    rating: show.rating,
    runtimeMin: { ...movie.runtimeMin, sql: 'NULL' },
    genre: show.genre,
    plot: show.plot,
    addedAt: show.lastModifiedAt,
  },
}
export type ListedTitle = RecordOf<typeof titleColumns.movies>

/** What a title's own page shows of it. */
const detailColumns = {
  movies: {
    ...titleColumns.movies,
    ...pick(movies, 'cast', 'director', 'isFavorite', 'enrichedAt', 'youtubeTrailer'),
    episodeCount: { ...show.episodeCount, sql: 'NULL' },
  },
  series: {
    ...titleColumns.series,
    ...pick(series, 'cast', 'director', 'isFavorite', 'enrichedAt', 'episodeCount'),
    youtubeTrailer: { ...movie.youtubeTrailer, sql: 'NULL' },
  },
}
export type TitleDetails = RecordOf<typeof detailColumns.movies>

const newestFirst = { movies: 'added_at', series: 'last_modified_at' }
const providerId = { movies: 'provider_stream_id', series: 'provider_series_id' }
const name = { movies: 'title', series: 'name' }

/** The queries that films and series have in common. One object is for films, another one for series. */
export class TitleDao {
  readonly #db: Connection
  readonly #table: 'movies' | 'series'

  constructor(db: Connection, table: 'movies' | 'series') {
    this.#db = db
    this.#table = table
  }

  /**
   * Finds what a title's page shows, by the id of the title's row. After the title was missing from a list it may have
   * another row, which is found by the provider's id.
   */
  findDetails(id: number, playlistId: number | null, providersId: string | null): TitleDetails | null {
    const find = (where: string, ...values: unknown[]) =>
      this.#db.select(detailColumns[this.#table], `FROM ${this.#table} WHERE ${where} LIMIT 1`, values).first() ?? null
    const own = find('id = ?', id)
    if (playlistId === null) return own
    // The row wins over the provider's id, which may belong to another title by now.
    if (own?.playlistId === playlistId) return own
    return providersId ? find(`playlist_id = ? AND ${providerId[this.#table]} = ?`, playlistId, providersId) : null
  }

  listFavorites(playlistId: number, excludedCategoryIds: readonly number[]): Rows<ListedTitle> {
    return this.#db.select(
      titleColumns[this.#table],
      `FROM ${this.#table} WHERE playlist_id = ? AND is_favorite = 1 AND ${whereTitleVisible}
       GROUP BY ${identityOf(this.#table)} ORDER BY min(sort_order), ${name[this.#table]}`,
      [playlistId, excludedCategoryIds],
    )
  }

  setFavorite(id: number, isFavorite: boolean) {
    this.#db.run(`UPDATE ${this.#table} SET is_favorite = ? WHERE id IN (${copiesOf(this.#table)})`, [isFavorite, id])
  }

  /** Lists a category in the provider's order. Under the lock, titles with a copy in an adult category stay out. */
  listCategoryTitles(playlistId: number, categoryId: number, isLockOn: boolean, limit: number): Rows<ListedTitle> {
    return this.#list(inCategory, '', [playlistId, categoryId, isLockOn, limit])
  }

  listNewestTitles(playlistId: number, excludedCategoryIds: readonly number[], limit: number): Rows<ListedTitle> {
    const order = `${newestFirst[this.#table]} DESC,`
    return this.#listOnce(`playlist_id = ? AND ${whereTitleVisible}`, order, [playlistId, excludedCategoryIds, limit])
  }

  /** Lists titles by their rating, the best first. Unrated ones are left out. */
  listTopRatedTitles(playlistId: number, excludedCategoryIds: readonly number[], limit: number): Rows<ListedTitle> {
    const where = `playlist_id = ? AND ${isRated} AND ${whereTitleVisible}`
    return this.#listOnce(where, bestFirst, [playlistId, excludedCategoryIds, limit])
  }

  /** Lists titles with a picture, in the provider's order. */
  listTitlesWithArt(playlistId: number, excludedCategoryIds: readonly number[], limit: number): Rows<ListedTitle> {
    const where = `playlist_id = ? AND (poster_url <> '' OR cover_big_url <> '') AND ${whereTitleVisible}`
    return this.#listOnce(where, '', [playlistId, excludedCategoryIds, limit])
  }

  listTopRatedInCategory(playlistId: number, categoryId: number, isLockOn: boolean, limit: number): Rows<ListedTitle> {
    return this.#list(`${inCategory} AND ${isRated}`, bestFirst, [playlistId, categoryId, isLockOn, limit])
  }

  /** Counts the titles that each category shows. Null stands for titles without a category. */
  countByCategory(playlistId: number, isLockOn: boolean): [categoryId: number | null, count: number][] {
    const count = (sign: string, where = '') =>
      `SELECT category_id, ${sign}count(*) AS some FROM ${this.#table} WHERE playlist_id = ?1 ${where} GROUP BY category_id`
    // Two queries, since SQLite can answer each from an index alone.
    const counts = `${count('')} UNION ALL ${count('-', 'AND is_among_adults = 1 AND ?2')}`
    return this.#db.values(`SELECT category_id, sum(some) FROM (${counts}) GROUP BY category_id`, [
      playlistId,
      isLockOn,
    ]) as [number | null, number][]
  }

  /** Lists titles of all categories, each of them once. The last of the values is the limit. */
  #listOnce(where: string, order: string, values: readonly unknown[]): Rows<ListedTitle> {
    const table = this.#table
    return this.#db.select(titleColumns[table], eachOnce(table, where, order), [...values, values.at(-1)])
  }

  #list(where: string, order: string, values: readonly unknown[]): Rows<ListedTitle> {
    return this.#db.select(
      titleColumns[this.#table],
      `FROM ${this.#table} WHERE ${where} ORDER BY ${order} sort_order, ${name[this.#table]} LIMIT ?`,
      values,
    )
  }
}

const inCategory = 'playlist_id = ? AND category_id = ? AND (is_among_adults = 0 OR NOT ?)'
// Ratings are stored as texts. Numbers above 10 aren't scores.
const isRated = 'CAST(rating AS REAL) BETWEEN 0.05 AND 10'
const bestFirst = 'CAST(rating AS REAL) DESC,'
