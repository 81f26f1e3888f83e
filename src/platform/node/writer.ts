import { isDiskFull } from '../../core/errors/disk_full.ts'
import type { TableChangesService, WritePlaceService } from '../contracts.ts'
import type { Remote } from '../calls/peer.ts'
import type { DiskRoom } from './disk_room.ts'
import type { SqliteConnection } from './sqlite.ts'

/** A writing connection that takes its place in the host's queue for each transaction, and tells what it changed. */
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
      // Only fails when the host is gone, and this thread goes with it.
      changes.tell(tables).catch(() => {})
    }
  }

  /** From here on, large writes fail while there is still room for the user's own changes. */
  leaveRoomForUser() {
    this.connection.onManyRows = () => {
      this.#isLarge = true
      this.#requireRoom()
    }
  }

  /** Runs the action in one transaction. Others wait meanwhile: no network call belongs inside. */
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

  /** Brings the write-ahead log back to nothing: a bulk write makes it long, and it would stay so. */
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

  /** The log still gets what is in memory, and then the file itself all that it has grown by. */
  #requireRoom() {
    const bytes = this.#fileBytes()
    this.#room.require(Math.min(bytes, this.connection.largeCacheBytes) + bytes - this.#bytesBefore)
  }

  /** With what the running transaction adds. */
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
