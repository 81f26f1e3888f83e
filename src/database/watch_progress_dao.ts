import { AppLogger } from '../core/log/logger.ts'
import type { Connection } from './connection.ts'
import type { WatchProgress } from './records.ts'
import { insertRow } from './row_writes.ts'
import { watchProgress } from './schema.ts'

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
}
