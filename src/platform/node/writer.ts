import { isDiskFull } from '../../core/errors/disk_full.ts'
import type { TableChangesService, WritePlaceService } from '../contracts.ts'
import type { Remote } from '../calls/peer.ts'
import type { DiskRoom } from './disk_room.ts'
import type { SqliteConnection } from './sqlite.ts'

/**
 * A writing connection that waits in the host's queue before each transaction, and tells others what it has changed.
 */
export class Writer {
  readonly connection: SqliteConnection
  readonly #place: Remote<WritePlaceService>
  readonly #room: DiskRoom
  /** Whether the running transaction writes many rows. */
  #isLarge = false
  #bytesBefore = 0

  constructor(
    connection: SqliteConnection,
    place: Remote<WritePlaceService>,
    changes: Remote<TableChangesService>,
    room: DiskRoom,
  ) {
    this.connection = connection
    this.#place = place
    this.#room = room
    connection.onCommit = (tables) => {
      // This only fails when the host is gone, and then this thread ends too.
      changes.tell(tables).catch(() => {})
    }
  }

  /** From now on, large writes fail before they take the room that the user's own changes need. */
  leaveRoomForUser() {
    this.connection.onManyRows = () => {
      this.#isLarge = true
      this.#requireRoom()
    }
  }

  /** Runs the action in one transaction. Never wait for the network inside: everybody else's writes wait meanwhile. */
  transaction<T>(action: () => Promise<T> | T): Promise<T> {
    return this.#inTurn(async () => {
      try {
        return await this.#runOnce(action)
      } catch (error) {
        if (!isDiskFull(error)) throw error
        if (this.#isLarge) this.#emptyLog()
        if (this.#isLarge || !this.#room.makeRoom()) throw error
        return this.#runOnce(action)
      }
    })
  }

  /** Empties the write-ahead log, which a bulk write makes long. It wouldn't shrink by itself. */
  checkpoint(): Promise<void> {
    return this.#inTurn(() => this.#emptyLog())
  }

  async #runOnce<T>(action: () => Promise<T> | T): Promise<T> {
    this.#isLarge = false
    this.connection.largeCacheBytes = this.#room.memoryForWrites()
    try {
      this.connection.begin()
      this.#bytesBefore = this.#fileBytes()
      const result = await action()
      if (this.#isLarge) this.#requireRoom()
      this.connection.commit()
      if (this.#isLarge) this.#room.fillReserve()
      return result
    } catch (error) {
      this.connection.rollback()
      throw error
    }
  }

  #emptyLog() {
    this.connection.exec('PRAGMA wal_checkpoint(TRUNCATE)')
  }

  /**
   * Makes room on the disk for the rest of the transaction, or fails with `DiskFull`. The log gets what is still in
   * memory, and the database file later grows by all that is new.
   */
  #requireRoom() {
    const bytes = this.#fileBytes()
    this.#room.require(Math.min(bytes, this.connection.largeCacheBytes) + bytes - this.#bytesBefore)
  }

  /** The size of the database file, including what the running transaction adds. */
  #fileBytes() {
    const [count, size] = this.connection.values('SELECT * FROM pragma_page_count, pragma_page_size')[0] as number[]
    return count! * size!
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
