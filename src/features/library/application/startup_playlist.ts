import { logDebug } from '../../../core/log/logger.ts'
import { valueOr } from '../../../core/state/async.ts'
import type { Container } from '../../../core/state/container.ts'
import { replaceSelectedPlaylist } from './playlist_selection.ts'
import { effectivePlaylistId, selectedPlaylistId } from './playlist_state.ts'

/**
 * Selects the playlist that the program opens with, and later the one that takes the place of a deleted playlist. So a
 * new default playlist doesn't change what the user is looking at. Returns a function that ends this.
 */
export function keepPlaylistSelected(c: Container): () => void {
  const apply = () => {
    const id = valueOr(c.read(effectivePlaylistId), null)
    if (id === null || id === c.read(selectedPlaylistId)) return
    logDebug(`startup: selected playlist ${id}`)
    replaceSelectedPlaylist(c, id)
  }
  apply()
  return c.listen(effectivePlaylistId, apply)
}
