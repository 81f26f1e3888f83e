import type { TableChangesService, WritePlaceService } from '../contracts.ts'
import type { Remote } from '../calls/peer.ts'
import type { SqliteConnection } from './sqlite.ts'

/** A writing connection that takes its place in the host's queue for each transaction, and tells what it changed. */
export class Writer {
  readonly connection: SqliteConnection
  readonly #place: Remote<WritePlaceService>

  constructor(connection: SqliteConnection, place: Remote<WritePlaceService>, changes: Remote<TableChangesService>) {
    this.connection = connection
    this.#place = place
    connection.onCommit = (tables) => {
      // Only fails when the host is gone, and this thread goes with it.
      changes.tell(tables).catch(() => {})
    }
  }

  /** Runs the action in one transaction. Others wait meanwhile: no network call belongs inside. */
  transaction<T>(action: () => Promise<T> | T): Promise<T> {
    return this.#inTurn(async () => {
      try {
        this.connection.begin()
        const result = await action()
        this.connection.commit()
        return result
      } catch (error) {
        this.connection.rollback()
        throw error
      }
    })
  }

  /** Brings the write-ahead log back to nothing: a bulk write makes it long, and it would stay so. */
  checkpoint(): Promise<void> {
    return this.#inTurn(() => this.connection.exec('PRAGMA wal_checkpoint(TRUNCATE)'))
  }

  async #inTurn<T>(action: () => Promise<T> | T): Promise<T> {
    const release = new AbortController()
    const placeGiven = Promise.withResolvers<void>()
    const held = this.#place.hold(placeGiven.resolve, release.signal)
    held.catch(placeGiven.reject)
    await placeGiven.promise
    try {
      return await action()
    } finally {
      release.abort()
    }
  }
}
