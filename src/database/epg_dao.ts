import type { Connection } from './connection.ts'
import { insertRows } from './row_writes.ts'
import {
  epgChannels,
  epgPrograms,
  epgSources,
  type EpgSourceRow,
  type NewEpgChannel,
  type NewEpgProgram,
} from './schema.ts'
import { pick, type RecordOf, type Rows } from './table.ts'

export class EpgSourceDao {
  readonly #db: Connection

  constructor(db: Connection) {
    this.#db = db
  }

  selectSources(playlistId: number): Rows<EpgSourceRow> {
    return this.#db.select(epgSources.columns, 'FROM epg_sources WHERE playlist_id = ? ORDER BY sort_order, id', [
      playlistId,
    ])
  }
}

const epgChannelKeys = pick(epgChannels, 'id', 'providerChannelId')

export class EpgChannelDao {
  readonly #db: Connection

  constructor(db: Connection) {
    this.#db = db
  }

  selectChannels(playlistId: number, revision: number): Rows<RecordOf<typeof epgChannelKeys>> {
    return this.#db.select(epgChannelKeys, 'FROM epg_channels WHERE playlist_id = ? AND revision = ?', [
      playlistId,
      revision,
    ])
  }

  insertChannels(rows: readonly NewEpgChannel[]) {
    insertRows(this.#db, epgChannels, rows)
  }
}

export class EpgProgrammeDao {
  readonly #db: Connection

  constructor(db: Connection) {
    this.#db = db
  }

  /** The guide revision that readers use; none when the playlist is gone. */
  selectActiveRevision(playlistId: number): number | null {
    const [row] = this.#db.values('SELECT active_epg_revision FROM playlists WHERE id = ?', [playlistId])
    return row ? (row[0] as number) : null
  }

  insertProgrammes(rows: readonly NewEpgProgram[]) {
    insertRows(this.#db, epgPrograms, rows)
  }
}
