import { serverOf } from '../../core/network/server_address.ts'
import type { XtreamCredentials } from '../../database/records.ts'

/** A login as the user types it, made ready to be stored; none while it isn't complete. */
export function readLogin({ host, username, password }: XtreamCredentials): XtreamCredentials | null {
  const login = { host: serverOf(host) ?? '', username: username.trim(), password: password.trim() }
  return Object.values(login).includes('') ? null : login
}

/** The address of an M3U list as the user types it, made ready to be stored; none while it has no server. */
export function readListAddress(address: string): string | null {
  return serverOf(address) && address.trim()
}

/** What a playlist is called: by its host where nobody has given it a name. */
export function nameOrHost(name: string, address: string | null): string {
  return name.trim() || (URL.parse(address?.trim() ?? '')?.hostname ?? '')
}

/** The account in an address such as "http://host/get.php?username=me&password=x&type=m3u". */
export function parseXtreamGetPhpUrl(address: string): XtreamCredentials | null {
  const url = URL.parse(address.trim())
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:') return null
  // Read as it stands, "100%" would be another password than the one that the server reads.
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
