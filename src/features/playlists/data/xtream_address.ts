import type { XtreamCredentials } from '../../../database/records.ts'

/** The account in an address such as "http://host/get.php?username=me&password=x&type=m3u". */
export function parseXtreamGetPhpUrl(address: string): XtreamCredentials | null {
  const url = URL.parse(address.trim())
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:') return null
  const username = url.searchParams.get('username')
  const password = url.searchParams.get('password')
  if (!username || !password || !url.pathname.toLowerCase().endsWith('/get.php')) return null
  return { host: url.origin, username, password }
}
