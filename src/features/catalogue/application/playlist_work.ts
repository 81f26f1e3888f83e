import { catalogueService } from '../../../platform/services.ts'
import type { AddPlaylistController } from './add_playlist_controller.ts'
import type { PlaylistRepository } from './playlist_repository.ts'

/** What the user does with playlists, done in the `catalogue` worker. */
export const playlistWork = catalogueService<PlaylistRepository>('playlists')
export const playlistImport = catalogueService<AddPlaylistController>('playlistImport')
