import { AppLogger } from '../core/log/logger.ts'
import { whereCategoryVisible } from './category_filters.ts'
import type { Connection } from './connection.ts'
import { stampLast } from './newest_stamp.ts'
import type { WatchProgress, WatchProgressKind } from './records.ts'
import { insertRow } from './row_writes.ts'
import { episodes, watchProgress } from './schema.ts'
import { setAsideMs } from './set_aside.ts'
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

/** Of one kind: films take no room from series, nor what stays out from what shows. */
const mostListed = 12
const ofKind = `watch_progress.playlist_id = ? AND kind = ? AND ${isInProgress}`
const newestFirst = `ORDER BY last_watched_at DESC LIMIT ${mostListed}`

export class WatchProgressDao {
  readonly #db: Connection

  constructor(db: Connection) {
    this.#db = db
  }

  /** Keeps where the user stopped; a movie or episode has one such position in its playlist. */
  saveProgress(progress: Omit<WatchProgress, 'lastWatchedAt'>) {
    const { playlistId, kind, contentId, positionMs, durationMs } = progress
    if (positionMs < 0 || durationMs < 0) {
      AppLogger.warn(`WatchProgress: ignoring negative ms (pos=${positionMs} dur=${durationMs})`)
      return
    }
    const { table, column } = contents[kind]
    // A refresh may have changed it since the film began.
    const [providerId = progress.providerId] = this.#db
      .values(`SELECT ${column} FROM ${table} WHERE id = ?`, [contentId])
      .flat() as string[]
    // The episodes of another series may still have numbers from before.
    if (kind === 'episode') {
      this.#db.run(
        `UPDATE watch_progress SET provider_id = NULL WHERE playlist_id = ? AND kind = 'episode' AND provider_id = ?
           AND content_id IN (SELECT o.id FROM episodes o JOIN episodes e ON e.id = ?
                              WHERE (o.season_number, o.episode_number) <> (e.season_number, e.episode_number))`,
        [playlistId, providerId, contentId],
      )
    }
    // The item may be known by its row, by the provider's id or by both: REPLACE makes room for either key.
    const newestOther = `SELECT last_watched_at FROM watch_progress WHERE playlist_id = ? AND (kind, content_id) <> (?, ?)
      ORDER BY last_watched_at DESC LIMIT 1`
    const lastWatchedAt = stampLast(this.#db, newestOther, [playlistId, kind, contentId])
    insertRow(this.#db, watchProgress, { ...progress, providerId, lastWatchedAt }, 'INSERT OR REPLACE')
  }

  /** Where the user has left a movie or episode; none when it was watched to its end. */
  findPosition(playlistId: number, kind: WatchProgressKind, contentId: number): number | null {
    const [row] = this.#db.values(
      `SELECT position_ms FROM watch_progress WHERE playlist_id = ? AND kind = ? AND content_id = ? AND ${isInProgress}`,
      [playlistId, kind, contentId],
    )
    return row ? (row[0] as number) : null
  }

  /** The films that the user left last, newest first. */
  listMoviesInProgress(playlistId: number, excludedCategoryIds: readonly number[]): Rows<MovieInProgress> {
    return this.#db.select(
      movieInProgress,
      `FROM watch_progress JOIN movies ON movies.id = content_id
       WHERE ${ofKind} AND ${whereCategoryVisible} ${newestFirst}`,
      [playlistId, 'movie', excludedCategoryIds],
    )
  }

  /** The episodes, each with its series. */
  listEpisodesInProgress(playlistId: number, excludedCategoryIds: readonly number[]): Rows<EpisodeInProgress> {
    return this.#db.select(
      episodeInProgress,
      `FROM watch_progress JOIN episodes ON episodes.id = content_id JOIN series ON series.id = series_id
       WHERE ${ofKind} AND ${whereCategoryVisible} ${newestFirst}`,
      [playlistId, 'episode', excludedCategoryIds],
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
