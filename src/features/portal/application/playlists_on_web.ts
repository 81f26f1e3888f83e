import { AppLogger } from '../../../core/log/logger.ts'
import { portalApiAddress } from '../../../core/network/portal_address.ts'
import { onboardingReplaySetting, playlistsOnWebToldSetting } from '../../../core/settings/app_settings.ts'
import { writeSettingWithReadBack } from '../../../core/settings/setting.ts'
import type { Container } from '../../../core/state/container.ts'
import { catalogueService } from '../../../platform/services.ts'
import type { PortalSync } from './portal_sync.ts'

declare module '../../../platform/contracts.ts' {
  interface CatalogueServices {
    portal: PortalSync
  }
}

/** The exchange of playlists with the web portal, done in the `catalogue` worker. */
export const portalSync = catalogueService('portal')

/** Fetches what changed on the web, and sends what changed on this device. Does nothing without a portal. */
export function startPortalSync(c: Container) {
  if (portalApiAddress() === null) return
  c.read(portalSync)
    .pullServerPlaylists()
    .catch((error: unknown) => AppLogger.warn(`reseller playlist sync failed: ${String(error)}`))
}

/**
 * To be called when the onboarding ends. It tells of the web portal, so the playlists may go there from now on. If it
 * was only shown again from the settings, the notice on the hub still has to be confirmed.
 */
export async function endOnboardingForWeb(c: Container) {
  if (c.read(onboardingReplaySetting)) await writeSettingWithReadBack(c, onboardingReplaySetting, false)
  else await markPlaylistsForWeb(c)
}

/** Notes that the user knows of the web portal, and sends this device's playlists there, if there is a portal. */
export async function markPlaylistsForWeb(c: Container) {
  if (portalApiAddress() === null || c.read(playlistsOnWebToldSetting)) return
  try {
    if (!(await writeSettingWithReadBack(c, playlistsOnWebToldSetting, true))) return
    const count = await c.read(portalSync).queueLocalPlaylistsForWeb()
    AppLogger.info(`playlists on the web: ${count} playlist(s) marked to send`)
  } catch (error) {
    AppLogger.warn(`playlists on the web: not stored (${(error as Error).name})`)
  }
}
