import { AppLogger } from '../../../core/log/logger.ts'
import type { Container } from '../../../core/state/container.ts'
import { playlistWork } from '../../catalogue/application/playlist_work.ts'
import type { Shelf } from './browse_section.ts'
import { readTitlesAgain } from './title_lists.ts'

/** Asks the provider for the section's titles anew. What was there stays when that fails. */
export async function refreshTitles(c: Container, shelf: Shelf): Promise<void> {
  readTitlesAgain(c, shelf)
  try {
    await c.read(playlistWork).refreshTitles(shelf.playlistId, shelf.section)
  } catch (error) {
    AppLogger.warn(`VOD: refresh of ${shelf.section} failed`, error)
  }
}
