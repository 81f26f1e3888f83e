import type { StoredPlaylist } from '../../../database/records.ts'
import type { PlaylistRow } from '../../../database/schema.ts'
import type { WorkerDatabase } from '../../../platform/worker_database.ts'
import { hasSource, type PlaylistSource } from './playlist_source.ts'

/** Sends changes to the web portal. What waits for it stands in the playlists' own rows. */
export interface PortalSender {
  /** False without a portal: then nothing may be marked for it. */
  readonly isOn: boolean
  /** Something waits in a row. */
  changed(): void
}

export const noPortal: PortalSender = { isOn: false, changed() {} }

type Marks = Pick<PlaylistRow, 'pendingOp' | 'pendingSince'>

/** For a playlist that only this device has; none when it is known there, or has nothing to be known by. */
export function creationMarks(playlist: StoredPlaylist, since: Date): (Marks & Pick<PlaylistRow, 'clientRef'>) | null {
  const { remoteSource, remoteId, pendingOp, kind, clientRef } = playlist
  if (remoteSource !== null || remoteId !== null || pendingOp !== null) return null
  if (!hasSource({ ...playlist, kind: kind as PlaylistSource['kind'] })) return null
  return { clientRef: clientRef ?? newClientRef(), pendingOp: 'create', pendingSince: since }
}

export const newClientRef = () => crypto.getRandomValues(new Uint8Array(16)).toHex()

/** For an edited playlist. One that the portal doesn't have goes there as it is then. */
export const editMarks = ({ remoteSource, pendingOp }: PlaylistRow, since: Date): Marks | null =>
  remoteSource === null || pendingOp !== null ? null : { pendingOp: 'update', pendingSince: since }

/** For a deleted playlist: what waits already stays, for the case that the user wants it back. */
export const deletionMark = ({ remoteSource, pendingOp }: PlaylistRow): string | null =>
  pendingOp ?? (remoteSource === null ? null : 'delete')

/** False for a playlist that can't or needn't be created there. */
export function markForPortal(database: WorkerDatabase, id: number): Promise<boolean> {
  return database.transaction((db) => {
    const row = db.playlists.findPlaylistRow(id)
    const marks = row && creationMarks(row, new Date())
    if (marks) db.playlists.updatePlaylist(id, marks)
    return marks !== null
  })
}
