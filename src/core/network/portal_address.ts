import { envValue } from '../environment.ts'

/**
 * Where the portal takes and gives playlists, from `API_BASE_URL` in `.env`. None without a portal: then nothing is sent
 * or kept for one.
 */
export const portalApiAddress = () => safeAddress('API_BASE_URL')

/** Where users sign in with a browser, from `PLATFORM_WEB_URL`. None without a portal, or while that is only a placeholder. */
export function portalWebAddress(): string | null {
  const address = portalApiAddress() && safeAddress('PLATFORM_WEB_URL')
  return address && !/(?:^|\.)(?:example\.(?:com|org)|invalid)$/.test(new URL(address).hostname) ? address : null
}

/** What users are told that their playlists are kept on; none while they stay on the device. */
export function portalHost(): string | null {
  const address = portalWebAddress() ?? portalApiAddress()
  return address && new URL(address).hostname
}

/** Without a slash at its end. In the clear only within this machine, since logins go there. */
function safeAddress(key: string): string | null {
  const url = URL.parse(envValue(key)?.trim() ?? '')
  const isSafe = url?.protocol === 'https:' || (url?.protocol === 'http:' && isThisMachine(url.hostname))
  return isSafe ? url.href.replace(/(?<!\/)\/+$/, '') : null
}

const isThisMachine = (host: string) => host === 'localhost' || host === '[::1]' || /^127(?:\.\d+){3}$/.test(host)
