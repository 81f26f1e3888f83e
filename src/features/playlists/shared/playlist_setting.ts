import { AppLogger } from '../../../core/log/logger.ts'
import type { Container } from '../../../core/state/container.ts'
import type { PlaylistRow } from '../../../database/schema.ts'
import { appDatabase } from '../../../platform/services.ts'
import { tellSettingNotSaved } from '../../../ui/popups/setting_notice.ts'

type PlaylistSettings = Pick<PlaylistRow, 'adultRegex' | 'epgRefreshInterval' | 'sortMode'>

/** Saves a setting that each playlist has for itself. If that fails, tells the user and returns false. */
export async function savePlaylistSetting(
  c: Container,
  id: number,
  changes: Partial<PlaylistSettings>,
): Promise<boolean> {
  try {
    await c.read(appDatabase).playlists.updatePlaylist(id, { ...changes, updatedAt: new Date() })
    return true
  } catch (error) {
    AppLogger.warn(`a setting of playlist ${id} was not stored`, error)
    tellSettingNotSaved(c)
    return false
  }
}
