import { portalApiAddress } from '../../../core/network/portal_address.ts'
import { onboardingCompletedSetting, playlistsOnWebToldSetting } from '../../../core/settings/app_settings.ts'
import { provider } from '../../../core/state/container.ts'

/** Whether the hub has to tell the user that his playlists go to the portal, since the onboarding hasn't done so. */
export const owesPortalNotice = provider(
  'owesPortalNotice',
  (ref) =>
    portalApiAddress() !== null && ref.watch(onboardingCompletedSetting) && !ref.watch(playlistsOnWebToldSetting),
)
