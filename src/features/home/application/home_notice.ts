import { portalApiAddress } from '../../../core/network/portal_address.ts'
import { onboardingCompletedSetting, playlistsOnWebToldSetting } from '../../../core/settings/app_settings.ts'
import { provider } from '../../../core/state/container.ts'

/** The portal came after the user's onboarding, so he hasn't been told yet that his playlists go there. */
export const owesPortalNotice = provider(
  'owesPortalNotice',
  (ref) =>
    portalApiAddress() !== null && ref.watch(onboardingCompletedSetting) && !ref.watch(playlistsOnWebToldSetting),
)
