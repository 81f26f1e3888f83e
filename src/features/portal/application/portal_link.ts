import type { Async } from '../../../core/state/async.ts'
import { provider, type Ref } from '../../../core/state/container.ts'
import { fromPromise } from '../../../core/state/sources.ts'
import { platform } from '../../../platform/services.ts'

export const deviceIdState = provider('deviceIdState', (ref: Ref<Async<string>>) =>
  fromPromise(ref, () => ref.read(platform).device.getDeviceId()),
)

/** The address of this device's playlists on the portal. With a key in it, whoever opens it is signed in. */
export function portalLinkUrl(site: string, deviceId: string, key: string | null): string {
  const signedIn = key?.trim() ? `&k=${encodeURIComponent(key.trim())}` : ''
  return `${site}/portal/link?d=${encodeURIComponent(deviceId)}${signedIn}`
}
