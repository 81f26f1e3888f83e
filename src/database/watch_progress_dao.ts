import { AppLogger } from '../core/log/logger.ts'
import { whereTitleVisible } from './category_filters.ts'
import type { Connection } from './connection.ts'
import { copiesOf } from './copies.ts'
import { stampLast } from './newest_stamp.ts'
import type { WatchProgress, WatchProgressKind } from './records.ts'
import { insertRow } from './row_writes.ts'
import { episodes, movies, watchProgress } from './schema.ts'
import { setAsideMs } from './set_aside.ts'
import type { RecordOf, Rows } from './table.ts'
import { titleColumns } from './title_dao.ts'

/** Closing credits count as watched. */
const isInProgress = 'position_ms > 0 AND position_ms * 100 < duration_ms * 95'

const progressColumns = {
  positionMs: watchProgress.columns.positionMs,
  durationMs: watchProgress.columns.durationMs,
}
const movieInProgress = {
  ...titleColumns.movies,
  ...progressColumns,
  /** The film, or the episode of the series. */
  contentId: movies.columns.id,
}
const episodeInProgress = {
  ...titleColumns.series,
  ...progressColumns,
  contentId: episodes.columns.id,
  seasonNumber: episodes.columns.seasonNumber,
  episodeNumber: episodes.columns.episodeNumber,
}
export type MovieInProgress = RecordOf<typeof movieInProgress>
export type EpisodeInProgress = RecordOf<typeof episodeInProgress>

/**
 * Of one kind: films take no room from series, nor what stays out from what shows. Of several copies, it's rather the one
 * that was played.
 */
const lastLeft = (table: 'movies' | 'episodes') =>
  `watch_progress.playlist_id = ? AND ${isInProgress} AND ${whereTitleVisible}
   GROUP BY watch_progress.content_id
   ORDER BY last_watched_at DESC, max(${table}.id = watch_progress.content_id) LIMIT 12`

export class WatchProgressDao {
  readonly #db: Connection

  constructor(db: Connection) {
    this.#db = db
  }

  /** Keeps where the user stopped; a movie or episode has one such position in its playlist. */
  saveProgress(progress: Omit<WatchProgress, 'lastWatchedAt'>) {
    const { playlistId, kind, positionMs, durationMs } = progress
    if (positionMs < 0 || durationMs < 0) {
      AppLogger.warn(`WatchProgress: ignoring negative ms (pos=${positionMs} dur=${durationMs})`)
      return
    }
    const { table, column } = contents[kind]
    // Since the film began, a refresh may have changed its number, or left a copy alone.
    const [[contentId, providerId] = [progress.contentId, progress.providerId]] = this.#db.values(
      `SELECT id, ${column} FROM ${table} WHERE id = ? UNION ALL
       SELECT id, provider_id FROM watch_progress w JOIN ${table} ON id = content_id
       WHERE w.playlist_id = ? AND kind = ? AND provider_id = ? LIMIT 1`,
      [progress.contentId, playlistId, kind, progress.providerId],
    ) as [number, string | null][]
    this.deleteProgress(playlistId, kind, contentId)
    // Others with this number have names of their own, or numbers from before.
    this.#db.run(
      `UPDATE watch_progress SET provider_id = NULL WHERE playlist_id = ? AND kind = ? AND provider_id = ?
         AND content_id IN (SELECT id FROM ${table})`,
      [playlistId, kind, providerId],
    )
    // The item may be known by its row, by the provider's id or by both: REPLACE makes room for either key.
    const newestOther = `SELECT last_watched_at FROM watch_progress WHERE playlist_id = ? AND (kind, content_id) <> (?, ?)
      ORDER BY last_watched_at DESC LIMIT 1`
    const lastWatchedAt = stampLast(this.#db, newestOther, [playlistId, kind, contentId])
    insertRow(this.#db, watchProgress, { ...progress, contentId, providerId, lastWatchedAt }, 'INSERT OR REPLACE')
  }

  /** Where the user has left a movie or episode; none when it was watched to its end. */
  findPosition(playlistId: number, kind: WatchProgressKind, contentId: number): number | null {
    const [row] = this.#db.values(
      `SELECT iif(${isInProgress}, position_ms, NULL) FROM watch_progress
       WHERE playlist_id = ? AND kind = ? AND content_id IN (${copiesOf(contents[kind].table)})
       ORDER BY last_watched_at DESC LIMIT 1`,
      [playlistId, kind, contentId],
    )
    return (row?.[0] as number | null | undefined) ?? null
  }

  /** The films that the user left last, newest first. */
  listMoviesInProgress(playlistId: number, excludedCategoryIds: readonly number[]): Rows<MovieInProgress> {
    return this.#db.select(
      movieInProgress,
      `FROM watch_progress JOIN movies ON movies.id IN (${copiesOf('movies', 'content_id')})
       WHERE kind = 'movie' AND ${lastLeft('movies')}`,
      [playlistId, excludedCategoryIds],
    )
  }

  /** The episodes that he left last, each with its series. */
  listEpisodesInProgress(playlistId: number, excludedCategoryIds: readonly number[]): Rows<EpisodeInProgress> {
    return this.#db.select(
      episodeInProgress,
      `FROM watch_progress JOIN episodes ON episodes.id IN (${copiesOf('episodes', 'content_id')})
       JOIN series ON series.id = series_id WHERE kind = 'episode' AND ${lastLeft('episodes')}`,
      [playlistId, excludedCategoryIds],
    )
  }

  deleteProgress(playlistId: number, kind: WatchProgressKind, contentId: number) {
    this.#db.run(
      `DELETE FROM watch_progress WHERE playlist_id = ? AND kind = ? AND content_id IN (${copiesOf(contents[kind].table)})`,
      [playlistId, kind, contentId],
    )
  }

  /**
   * For after an import, with the rows that had been missing and those that stand for them now. The position of what is
   * missing still waits for it, and knows no id of the provider's: that may be another's by now.
   */
  followRows(playlistId: number, kind: WatchProgressKind, back: ReadonlyMap<number, number>) {
    const { table, column } = contents[kind]
    const own = 'WHERE playlist_id = ? AND kind = ? AND content_id = ?'
    const moved = back.entries().filter(([id, present]) => id !== present)
    this.#db.runMany(
      `UPDATE OR IGNORE watch_progress SET content_id = ? ${own}`,
      moved.map(([id, present]) => [present, playlistId, kind, id]),
    )
    // Where the rows were lost with a part of the database, the provider's ids must do.
    const isLost = `watch_progress.playlist_id = ? AND kind = ? AND content_id NOT IN (SELECT id FROM ${table})
      AND content_id NOT IN (SELECT row_id FROM set_aside_rows WHERE table_name = '${table}')`
    this.#db.run(
      `UPDATE OR IGNORE watch_progress SET content_id = c.id FROM ${table} c
       WHERE ${isLost} AND c.playlist_id = watch_progress.playlist_id AND c.${column} = provider_id`,
      [playlistId, kind],
    )
    this.#db.run(`DELETE FROM watch_progress WHERE ${isLost} AND (provider_id IS NULL OR last_watched_at < ?)`, [
      playlistId,
      kind,
      new Date(Date.now() - setAsideMs),
    ])
    const renumbered = this.#db.values(
      `SELECT c.${column}, w.playlist_id, w.kind, w.content_id
       FROM watch_progress w LEFT JOIN ${table} c ON c.id = w.content_id
       WHERE w.playlist_id = ? AND w.kind = ? AND w.provider_id IS NOT c.${column} ORDER BY w.last_watched_at`,
      [playlistId, kind],
    )
    // Titles that had these ids have others now, or will: their positions stay.
    this.#db.runMany(
      'UPDATE watch_progress SET provider_id = NULL WHERE playlist_id = ? AND kind = ? AND provider_id = ?',
      renumbered.map(([providerId]) => [playlistId, kind, providerId]),
    )
    this.#db.runMany(`UPDATE OR IGNORE watch_progress SET provider_id = ? ${own}`, renumbered)
  }
}

const contents = {
  movie: { table: 'movies', column: 'provider_stream_id' },
  episode: { table: 'episodes', column: 'provider_episode_id' },
} as const
