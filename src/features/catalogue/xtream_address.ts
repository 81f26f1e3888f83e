import { serverOf } from '../../core/network/server_address.ts'
import type { XtreamCredentials } from '../../database/records.ts'

/** Prepares a typed login to be stored. Null while it isn't complete. */
export function readLogin({ host, username, password }: XtreamCredentials): XtreamCredentials | null {
  const login = { host: serverOf(host) ?? '', username: username.trim(), password: password.trim() }
  return Object.values(login).includes('') ? null : login
}

/** Prepares the typed address of an M3U list to be stored. Null while it names no server. */
export function readListAddress(address: string): string | null {
  return serverOf(address) && address.trim()
}

/** The name for a playlist: what the user has typed, or else the host in its address. */
export function nameOrHost(name: string, address: string | null): string {
  return name.trim() || (URL.parse(address?.trim() ?? '')?.hostname ?? '')
}

/** The account in an address such as "http://host/get.php?username=me&password=x&type=m3u". */
export function parseXtreamGetPhpUrl(address: string): XtreamCredentials | null {
  const url = URL.parse(address.trim())
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:') return null
  // A server may read a broken escape, as in "100%", as another password than we do. So such a login isn't used.
  if (!hasWholeEscapes(url.search)) return null
  const username = url.searchParams.get('username')
  const password = url.searchParams.get('password')
  if (!username || !password || !url.pathname.toLowerCase().endsWith('/get.php')) return null
  return { host: url.origin, username, password }
}

function hasWholeEscapes(query: string): boolean {
  try {
    decodeURIComponent(query)
    return true
  } catch {
    return false
  }
}
