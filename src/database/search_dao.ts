import { foldForSearch } from '../core/text/fold.ts'
import { whereCategoryVisible, whereTitleVisible } from './category_filters.ts'
import { listedChannelColumns, type ListedChannel } from './channel_dao.ts'
import type { Connection } from './connection.ts'
import { eachOnce } from './copies.ts'
import { movies, series } from './schema.ts'
import { pick, type RecordOf, type Rows, type Shape } from './table.ts'

const foundMovieColumns = pick(
  movies,
  'id',
  'playlistId',
  'categoryId',
  'isAmongAdults',
  'providerStreamId',
  'title',
  'posterUrl',
  'year',
  'genre',
)
export type FoundMovie = RecordOf<typeof foundMovieColumns>

const foundSeriesColumns = pick(
  series,
  'id',
  'playlistId',
  'categoryId',
  'isAmongAdults',
  'providerSeriesId',
  'name',
  'posterUrl',
  'year',
  'genre',
)
export type FoundSeries = RecordOf<typeof foundSeriesColumns>

/** The most channels, films or series that a search finds. */
export const mostFound = 200

/**
 * Finds entries by a text in their names. Entries whose whole name is the text come first, then the others, both in the
 * playlist's order. Those that the user may not see are left out before `mostFound` counts.
 */
export class SearchDao {
  readonly #db: Connection

  constructor(db: Connection) {
    this.#db = db
  }

  /** Finds channels by the provider's names and by those that the user gave them. */
  searchChannels(playlistId: number, text: string, excludedCategoryIds: readonly number[]): Rows<ListedChannel> {
    const wanted = foldedQuery(text)
    return this.#db.select(
      listedChannelColumns,
      eachOnce(
        'channels',
        `playlist_id = ? AND is_hidden = 0 AND ${whereCategoryVisible}
         AND (instr(name_folded, ?3) OR custom_name <> '' AND instr(fold_for_search(custom_name), ?3))`,
        wholeNameFirst("iif(custom_name <> '', fold_for_search(custom_name), name_folded)"),
      ),
      [playlistId, excludedCategoryIds, wanted, mostFound, mostFound],
    )
  }

  searchMovies(playlistId: number, text: string, excludedCategoryIds: readonly number[]): Rows<FoundMovie> {
    return this.#searchTitles(foundMovieColumns, 'movies', playlistId, text, excludedCategoryIds)
  }

  searchSeries(playlistId: number, text: string, excludedCategoryIds: readonly number[]): Rows<FoundSeries> {
    return this.#searchTitles(foundSeriesColumns, 'series', playlistId, text, excludedCategoryIds)
  }

  #searchTitles<S extends Shape>(
    columns: S,
    table: 'movies' | 'series',
    playlistId: number,
    text: string,
    excludedCategoryIds: readonly number[],
  ): Rows<RecordOf<S>> {
    return this.#db.select(
      columns,
      eachOnce(
        table,
        `playlist_id = ?1 AND instr(name_folded, ?3) AND ${whereTitleVisible}`,
        wholeNameFirst('name_folded'),
      ),
      [playlistId, excludedCategoryIds, foldedQuery(text), mostFound, mostFound],
    )
  }
}

/**
 * SQL for ORDER BY that puts entries first whose whole name is the text. For "Up" these are also "Up (2009)", "EN - Up"
 * and "|FR| Up", but not "Wind-Up": what providers put before a name ends with certain signs or a hyphen between
 * spaces.
 */
function wholeNameFirst(name: string): string {
  const at = `instr(${name} || ' (', ?3 || ' (')`
  const before = `substr(${name}, 1, ${at} - 1)`
  const sign = `substr(rtrim(${before}), -1)`
  return `CASE ${at} WHEN 0 THEN 1 ELSE substr(' - ' || ${before}, -3) <> ' - '
    AND ${sign} NOT IN ('|', ':', ']', ')', '>') AND ${sign} NOT BETWEEN '\u2010' AND '\u2bff' END,`
}

/** The folded text to search for, or null if nothing is left of it. An empty text would be found in every name. */
const foldedQuery = (text: string) => foldForSearch(text).trim() || null
