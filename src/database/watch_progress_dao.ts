import { AppLogger } from '../core/log/logger.ts'
import { whereCategoryVisible } from './category_filters.ts'
import type { Connection } from './connection.ts'
import type { WatchProgress, WatchProgressKind } from './records.ts'
import { insertRow } from './row_writes.ts'
import { episodes, watchProgress } from './schema.ts'
import type { RecordOf, Rows } from './table.ts'
import { titleColumns } from './title_dao.ts'

/** Closing credits count as watched. */
const isInProgress = 'position_ms > 0 AND position_ms * 100 < duration_ms * 95'

const progressColumns = {
  positionMs: watchProgress.columns.positionMs,
  durationMs: watchProgress.columns.durationMs,
  /** The film, or the episode of the series. */
  contentId: watchProgress.columns.contentId,
}
const movieInProgress = { ...titleColumns.movies, ...progressColumns }
const episodeInProgress = {
  ...titleColumns.series,
  ...progressColumns,
  seasonNumber: episodes.columns.seasonNumber,
  episodeNumber: episodes.columns.episodeNumber,
}
export type MovieInProgress = RecordOf<typeof movieInProgress>
export type EpisodeInProgress = RecordOf<typeof episodeInProgress>

/** What was left last, films and episodes together. */
const lastLeft = `(SELECT * FROM watch_progress WHERE playlist_id = ? AND ${isInProgress}
  ORDER BY last_watched_at DESC LIMIT 12) AS watch_progress`

export class WatchProgressDao {
  readonly #db: Connection

  constructor(db: Connection) {
    this.#db = db
  }

  /** Keeps where the user stopped; a movie or episode has one such position in its playlist. */
  saveProgress(progress: Omit<WatchProgress, 'lastWatchedAt'>) {
    const { positionMs, durationMs } = progress
    if (positionMs < 0 || durationMs < 0) {
      AppLogger.warn(`WatchProgress: ignoring negative ms (pos=${positionMs} dur=${durationMs})`)
      return
    }
    // The item may be known by its row, by the provider's id or by both: REPLACE makes room for either key.
    insertRow(this.#db, watchProgress, { ...progress, lastWatchedAt: new Date() }, 'INSERT OR REPLACE')
  }

  /** Where the user has left a movie or episode; none when it was watched to its end. */
  findPosition(playlistId: number, kind: WatchProgressKind, contentId: number): number | null {
    const [row] = this.#db.values(
      `SELECT position_ms FROM watch_progress WHERE playlist_id = ? AND kind = ? AND content_id = ? AND ${isInProgress}`,
      [playlistId, kind, contentId],
    )
    return row ? (row[0] as number) : null
  }

  /** The films among the titles that the user left last, newest first. */
  listMoviesInProgress(playlistId: number, excludedCategoryIds: readonly number[]): Rows<MovieInProgress> {
    return this.#db.select(
      movieInProgress,
      `FROM ${lastLeft} JOIN movies ON movies.id = content_id AND kind = 'movie'
       WHERE ${whereCategoryVisible} ORDER BY last_watched_at DESC`,
      [playlistId, excludedCategoryIds],
    )
  }

  /** The episodes among them, each with its series. */
  listEpisodesInProgress(playlistId: number, excludedCategoryIds: readonly number[]): Rows<EpisodeInProgress> {
    return this.#db.select(
      episodeInProgress,
      `FROM ${lastLeft} JOIN episodes ON episodes.id = content_id AND kind = 'episode'
       JOIN series ON series.id = series_id WHERE ${whereCategoryVisible} ORDER BY last_watched_at DESC`,
      [playlistId, excludedCategoryIds],
    )
  }

  deleteProgress(playlistId: number, kind: WatchProgressKind, contentId: number) {
    this.#db.run('DELETE FROM watch_progress WHERE playlist_id = ? AND kind = ? AND content_id = ?', [
      playlistId,
      kind,
      contentId,
    ])
  }

  /**
   * For after an import: where the provider gives a film or an episode another id, the user's place goes with it. What
   * was missing from the last list and is back has another row, and its place again.
   */
  followProviderIds(playlistId: number, kind: WatchProgressKind) {
    const { table, column } = contents[kind]
    this.#db.run(
      `UPDATE OR REPLACE watch_progress SET content_id = c.id FROM ${table} c
       WHERE watch_progress.playlist_id = ? AND kind = ? AND content_id NOT IN (SELECT id FROM ${table})
         AND c.playlist_id = watch_progress.playlist_id AND c.${column} = provider_id`,
      [playlistId, kind],
    )
    const moved = this.#db.values(
      `SELECT c.${column}, w.playlist_id, w.kind, w.content_id FROM watch_progress w JOIN ${table} c ON c.id = w.content_id
       WHERE w.playlist_id = ? AND w.kind = ? AND w.provider_id IS NOT c.${column} ORDER BY w.last_watched_at`,
      [playlistId, kind],
    )
    const own = 'WHERE playlist_id = ? AND kind = ? AND content_id = ?'
    // Two may have changed their ids, and no id may stand there twice meanwhile.
    this.#db.runMany(
      `UPDATE watch_progress SET provider_id = NULL ${own}`,
      moved.map(([, ...key]) => key),
    )
    this.#db.runMany(`UPDATE OR REPLACE watch_progress SET provider_id = ? ${own}`, moved)
  }
}

const contents = {
  movie: { table: 'movies', column: 'provider_stream_id' },
  episode: { table: 'episodes', column: 'provider_episode_id' },
} as const
