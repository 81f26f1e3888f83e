import type { Connection } from './connection.ts'
import { recordings, type RecordingRow } from './schema.ts'

export class RecordingDao {
  readonly #db: Connection

  constructor(db: Connection) {
    this.#db = db
  }

  findById(id: number): RecordingRow | null {
    return this.#db.select(recordings.columns, 'FROM recordings WHERE id = ?', [id]).first() ?? null
  }
}
