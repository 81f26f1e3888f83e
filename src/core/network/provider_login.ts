import type { Headers } from './request_headers.ts'

/** The provider's host, and the user's name and password if the address holds them, else empty texts. */
export function loginOf(address: string, headers: Headers = {}): [host: string, username: string, password: string] {
  const { hostname, pathname, searchParams, username, password } = new URL(address)
  // If the system couldn't look up the host, the address has its IP number, and this header its name.
  const [, named] = Object.entries(headers).find(([name]) => name.toLowerCase() === 'host') ?? []
  const [, ...inPath] = loginPath.exec(pathname) ?? []
  return [
    named?.replace(/:\d+$/, '') ?? hostname,
    decoded(username) || (searchParams.get('username') ?? decoded(inPath[0] ?? '')),
    decoded(password) || (searchParams.get('password') ?? decoded(inPath[1] ?? '')),
  ]
}

/** `/live/USER/PASSWORD/123.ts`, also without "live", and with the time of a past programme. */
const loginPath = /^\/(?:(?:live|movie|series|timeshift)\/)?([^/]+)\/([^/]+)\/(?:\d+\/[\d:-]+\/)?\d+(?:\.\w+)?$/i

/** Names the account that a login belongs to. All ports and schemes of a server lead to the same accounts. */
export const accountName = ([host, username]: readonly [host: string, username: string, ...unknown[]]) =>
  `${host} ${username}`

/** A part of an address without its escapes. */
export function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text // not encoded
  }
}
