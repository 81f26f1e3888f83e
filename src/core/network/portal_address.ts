import { envValue } from '../environment.ts'

/**
 * The portal's address for exchanging playlists, from `API_BASE_URL` in `.env`. Null without a portal: then nothing is
 * sent there, or stored for it.
 */
export const portalApiAddress = () => safeAddress('API_BASE_URL')

/** The page where users sign in to the portal, from `PLATFORM_WEB_URL`. Null without a portal or with a placeholder. */
export function portalWebAddress(): string | null {
  const address = portalApiAddress() && safeAddress('PLATFORM_WEB_URL')
  return address && !/(?:^|\.)(?:example\.(?:com|org)|invalid)$/.test(new URL(address).hostname) ? address : null
}

/** The portal's host name, to tell users where their playlists are kept. Null if these stay on the device. */
export function portalHost(): string | null {
  const address = portalWebAddress() ?? portalApiAddress()
  return address && new URL(address).hostname
}

/** An address from `.env`, without a slash at its end. Logins go there: plain http is for this machine only. */
function safeAddress(key: string): string | null {
  const url = URL.parse(envValue(key)?.trim() ?? '')
  const isSafe = url?.protocol === 'https:' || (url?.protocol === 'http:' && isThisMachine(url.hostname))
  return isSafe ? url.href.replace(/(?<!\/)\/+$/, '') : null
}

const isThisMachine = (host: string) => host === 'localhost' || host === '[::1]' || /^127(?:\.\d+){3}$/.test(host)
