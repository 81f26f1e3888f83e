import { sendableError } from '../../../core/errors/error_data.ts'

/** The most playlists that one device holds. */
export const maxPlaylists = 5

export class PlaylistLimitReached extends Error {
  static {
    sendableError('PlaylistLimitReached', this)
  }
  readonly most = maxPlaylists

  constructor() {
    super(`there are ${maxPlaylists} playlists already`)
  }
}

export class PlaylistNotFound extends Error {
  static {
    sendableError('PlaylistNotFound', this)
  }
  constructor(id: number) {
    super(`Playlist ${id} not found`)
  }
}

/** Thrown when the portal forbids changes to a playlist on this device. */
export class PlaylistLocked extends Error {
  static {
    sendableError('PlaylistLocked', this)
  }
  constructor(id: number, verb: LockedVerb) {
    super(`Playlist ${id} is locked and cannot be ${verb}`)
  }
}

export type LockedVerb = 'deleted' | 'renamed' | 'edited'
