import { AppLogger } from '../../../core/log/logger.ts'
import type { Container } from '../../../core/state/container.ts'
import { playlistWork } from '../../catalogue/application/playlist_work.ts'
import type { Shelf } from './browse_section.ts'
import { readTitlesAgain } from './title_lists.ts'

/** Fetches the section's titles from the provider again. If that fails, the old ones stay. */
export async function refreshTitles(c: Container, shelf: Shelf): Promise<void> {
  readTitlesAgain(c, shelf)
  try {
    await c.read(playlistWork).refreshTitles(shelf.playlistId, shelf.section)
  } catch (error) {
    AppLogger.warn(`VOD: refresh of ${shelf.section} failed`, error)
  }
}
