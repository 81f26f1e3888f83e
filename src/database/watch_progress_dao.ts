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

/** SQL condition for titles that were begun and not watched to the end. The last 5 % count as closing credits. */
const isInProgress = 'position_ms > 0 AND position_ms * 100 < duration_ms * 95'

const progressColumns = {
  positionMs: watchProgress.columns.positionMs,
  durationMs: watchProgress.columns.durationMs,
}
const movieInProgress = {
  ...titleColumns.movies,
  ...progressColumns,
  /** The id of the film, or in `episodeInProgress` that of the episode. */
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
 * The end of a query for the twelve films or episodes that the user left last. Those that may not be shown don't count.
 * If there are several copies, `max` makes SQLite return the one that was played.
 */
const lastLeft = (wasPlayed: string) =>
  `watch_progress.playlist_id = ? AND ${isInProgress} AND ${whereTitleVisible}
   GROUP BY watch_progress.content_id
   ORDER BY last_watched_at DESC, max(${wasPlayed}) LIMIT 12`

export class WatchProgressDao {
  readonly #db: Connection

  constructor(db: Connection) {
    this.#db = db
  }

  /** Stores where the user stopped. A film or episode has one position in its playlist, whichever copy was played. */
  saveProgress(progress: Omit<WatchProgress, 'lastWatchedAt'>) {
    const { playlistId, kind, positionMs, durationMs } = progress
    if (positionMs < 0 || durationMs < 0) {
      AppLogger.warn(`WatchProgress: ignoring negative ms (pos=${positionMs} dur=${durationMs})`)
      return
    }
    const { table, column } = contents[kind]
    // While the film was playing, a refresh may have changed its number, or deleted its row and left another copy.
    const [[contentId, providerId] = [progress.contentId, progress.providerId]] = this.#db.values(
      `SELECT id, ${column} FROM ${table} WHERE id = ? UNION ALL
       SELECT id, provider_id FROM watch_progress w JOIN ${table} ON id = content_id
       WHERE w.playlist_id = ? AND kind = ? AND provider_id = ? LIMIT 1`,
      [progress.contentId, playlistId, kind, progress.providerId],
    ) as [number, string | null][]
    this.deleteProgress(playlistId, kind, contentId)
    // Another title may have the same number, or had it earlier. Its position loses the number here, as REPLACE below
    // would delete a position with this number.
    this.#db.run(
      `UPDATE watch_progress SET provider_id = NULL WHERE playlist_id = ? AND kind = ? AND provider_id = ?
         AND content_id IN (SELECT id FROM ${table})`,
      [playlistId, kind, providerId],
    )
    const newestOther = `SELECT last_watched_at FROM watch_progress WHERE playlist_id = ? AND (kind, content_id) <> (?, ?)
      ORDER BY last_watched_at DESC LIMIT 1`
    const lastWatchedAt = stampLast(this.#db, newestOther, [playlistId, kind, contentId])
    // REPLACE deletes an older position that has the same row, or the same provider's id.
    insertRow(this.#db, watchProgress, { ...progress, contentId, providerId, lastWatchedAt }, 'INSERT OR REPLACE')
  }

  /** Where the user left a film or episode, or null if he has watched it to the end. */
  findPosition(playlistId: number, kind: WatchProgressKind, contentId: number): number | null {
    const [row] = this.#db.values(
      `SELECT iif(${isInProgress}, position_ms, NULL) FROM watch_progress
       WHERE playlist_id = ? AND kind = ? AND content_id IN (${copiesOf(contents[kind].table)})
       ORDER BY last_watched_at DESC LIMIT 1`,
      [playlistId, kind, contentId],
    )
    return (row?.[0] as number | null | undefined) ?? null
  }

  /** Lists the films that the user left last, the latest first. */
  listMoviesInProgress(playlistId: number, excludedCategoryIds: readonly number[]): Rows<MovieInProgress> {
    return this.#db.select(
      movieInProgress,
      `FROM watch_progress JOIN movies ON movies.id IN (${copiesOf('movies', 'content_id')})
       WHERE kind = 'movie' AND ${lastLeft('movies.id = content_id')}`,
      [playlistId, excludedCategoryIds],
    )
  }

  /** Lists the episodes that the user left last, the latest first, each with its series. */
  listEpisodesInProgress(playlistId: number, excludedCategoryIds: readonly number[]): Rows<EpisodeInProgress> {
    return this.#db.select(
      episodeInProgress,
      `FROM watch_progress JOIN episodes ON episodes.id = content_id
       JOIN series ON series.id IN (${copiesOf('series', 'series_id')})
       WHERE kind = 'episode' AND ${lastLeft('series.id = series_id')}`,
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
   * Keeps positions with their titles after an import. `back` leads from the old id of each title that had been missing
   * to its present id. The position in a missing title waits for it, but loses the provider's id, which may belong to
   * another title by now.
   */
  followRows(playlistId: number, kind: WatchProgressKind, back: ReadonlyMap<number, number>) {
    const { table, column } = contents[kind]
    const own = 'WHERE playlist_id = ? AND kind = ? AND content_id = ?'
    const moved = back.entries().filter(([id, present]) => id !== present)
    this.#db.runMany(
      `UPDATE OR IGNORE watch_progress SET content_id = ? ${own}`,
      moved.map(([id, present]) => [present, playlistId, kind, id]),
    )
    // If rows were lost with a damaged part of the database, their titles are found by the provider's ids.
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
    // No two positions may have the same provider's id. So a position that still has one of the new ids loses it first.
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
