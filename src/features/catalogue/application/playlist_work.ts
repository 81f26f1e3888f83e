import { catalogueService } from '../../../platform/services.ts'
import type { AddPlaylistController } from './add_playlist_controller.ts'
import type { PlaylistManager } from './playlist_manager.ts'

declare module '../../../platform/contracts.ts' {
  interface CatalogueServices {
    playlists: PlaylistManager
    playlistImport: AddPlaylistController
  }
}

/** Carries out in the `catalogue` worker what the user does with playlists. */
export const playlistWork = catalogueService('playlists')
export const playlistImport = catalogueService('playlistImport')
