import type { StoredPlaylist } from '../../../database/records.ts'
import type { PlaylistRow } from '../../../database/schema.ts'
import type { WorkerDatabase } from '../../../platform/worker_database.ts'
import { hasSource, type PlaylistSource } from './playlist_source.ts'

/** Sends changes to the web portal. Until then, they are marked in the playlists' own rows. */
export interface PortalSender {
  /** Whether there is a portal. Without one, no changes may be marked. */
  readonly isOn: boolean
  /** Tells the sender that a change is marked in some row. */
  changed(): void
}

export const noPortal: PortalSender = { isOn: false, changed() {} }

type Marks = Pick<PlaylistRow, 'pendingOp' | 'pendingSince'>

/**
 * Returns the marks for a playlist that the portal has to create. Null if the portal has the playlist, if another
 * change is marked already, or if the playlist has no source.
 */
export function creationMarks(playlist: StoredPlaylist, since: Date): (Marks & Pick<PlaylistRow, 'clientRef'>) | null {
  const { remoteSource, remoteId, pendingOp, kind, clientRef } = playlist
  if (remoteSource !== null || remoteId !== null || pendingOp !== null) return null
  if (!hasSource({ ...playlist, kind: kind as PlaylistSource['kind'] })) return null
  return { clientRef: clientRef ?? newClientRef(), pendingOp: 'create', pendingSince: since }
}

export const newClientRef = () => crypto.getRandomValues(new Uint8Array(16)).toHex()

/**
 * Returns the marks for an edited playlist. Null if the portal doesn't have the playlist, or if another change is
 * marked already: that change then sends the playlist as it is.
 */
export const editMarks = ({ remoteSource, pendingOp }: PlaylistRow, since: Date): Marks | null =>
  remoteSource === null || pendingOp !== null ? null : { pendingOp: 'update', pendingSince: since }

/** The mark for a deleted playlist. A change that is marked already stays, in case the user restores the playlist. */
export const deletionMark = ({ remoteSource, pendingOp }: PlaylistRow): string | null =>
  pendingOp ?? (remoteSource === null ? null : 'delete')

/** Marks a playlist that the portal has to create. False if it can't or needn't be created there. */
export function markForPortal(database: WorkerDatabase, id: number): Promise<boolean> {
  return database.transaction((db) => {
    const row = db.playlists.findPlaylistRow(id)
    const marks = row && creationMarks(row, new Date())
    if (marks) db.playlists.updatePlaylist(id, marks)
    return marks !== null
  })
}
