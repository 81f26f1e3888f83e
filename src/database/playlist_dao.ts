import type { Connection } from './connection.ts'
import { playlistColumns, type StoredPlaylist } from './records.ts'
import { insertRow, updateRow } from './row_writes.ts'
import { playlists, type NewPlaylist, type PlaylistRow } from './schema.ts'
import type { Rows } from './table.ts'

export class PlaylistDao {
  readonly #db: Connection

  constructor(db: Connection) {
    this.#db = db
  }

  /** The user's playlists in their order, without deleted ones. */
  selectLivePlaylists(): Rows<StoredPlaylist> {
    return this.#db.select(playlistColumns, 'FROM playlists WHERE deleted_at IS NULL ORDER BY sort_order, id')
  }

  /** None when the user has deleted the playlist. */
  findPlaylistRow(id: number): PlaylistRow | null {
    return this.#first('WHERE id = ? AND deleted_at IS NULL', id)
  }

  /** Deleted ones too, until their purge. */
  selectPlaylistById(id: number): PlaylistRow | null {
    return this.#first('WHERE id = ?', id)
  }

  /** The playlist with this id on the portal; one that isn't deleted comes first. */
  findByRemoteId(remoteId: number): PlaylistRow | null {
    return this.#first('WHERE remote_id = ? ORDER BY deleted_at LIMIT 1', remoteId)
  }

  /** Playlists sent to the portal that have no id from there yet. */
  listUnlinkedWithClientRef(): Rows<StoredPlaylist> {
    return this.#db.select(
      playlistColumns,
      'FROM playlists WHERE client_ref IS NOT NULL AND remote_id IS NULL ORDER BY id',
    )
  }

  listByRemoteSources(sources: readonly string[]): Rows<StoredPlaylist> {
    return this.#db.select(
      playlistColumns,
      'FROM playlists WHERE remote_source IN (SELECT value FROM json_each(?)) ORDER BY sort_order, id',
      [sources],
    )
  }

  insertPlaylist(playlist: NewPlaylist): number {
    return insertRow(this.#db, playlists, playlist)
  }

  updatePlaylist(id: number, changes: Partial<PlaylistRow>) {
    updateRow(this.#db, playlists, id, changes)
  }

  /** Hides the playlist until its purge. The operation is what the portal has to be told. */
  softDelete(id: number, at: Date, pendingOp?: string | null) {
    this.updatePlaylist(id, { updatedAt: at, deletedAt: at, ...(pendingOp && { pendingOp, pendingSince: at }) })
  }

  #first(rest: string, value: number) {
    return this.#db.select(playlists.columns, `FROM playlists ${rest}`, [value]).first() ?? null
  }
}
