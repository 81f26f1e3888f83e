import { timingSafeEqual } from 'node:crypto'
import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

/** What our servers have in common: they listen on loopback only, and answer nobody who doesn't hold this start's key. */
export function listenOnLoopback(server: Server, port: number): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, '127.0.0.1', () => {
      server.off('error', reject)
      resolve((server.address() as AddressInfo).port)
    })
  })
}

/** The names of a port of ours. A request for any other came by a name that somebody has pointed at us. */
export function loopbackHosts(port: number): ReadonlySet<string> {
  return new Set([`127.0.0.1:${port}`, `localhost:${port}`])
}

// Cookies don't tell ports apart, so the page's port stands in the name.
export const keyCookieName = (pagePort: number) => `qorvane-${pagePort}`

export function holdsKey({ headers }: IncomingMessage, pagePort: number, key: string, given: string | null = null) {
  return sameKey(given ?? cookieOf(headers.cookie, keyCookieName(pagePort)), key)
}

export function refuse(response: ServerResponse, status: number) {
  response.writeHead(status, { 'Content-Type': 'text/plain', 'Cache-Control': 'no-store' })
  response.end()
}

function cookieOf(header: string | undefined, name: string): string | null {
  for (const pair of header?.split(';') ?? []) {
    const [key, value] = pair.trim().split('=')
    if (key === name) return value ?? null
  }
  return null
}

function sameKey(given: string | null, key: string): boolean {
  const a = Buffer.from(given ?? '')
  const b = Buffer.from(key)
  return a.length === b.length && timingSafeEqual(a, b)
}
