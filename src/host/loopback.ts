import { createHash, timingSafeEqual } from 'node:crypto'
import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import { createServer, type AddressInfo, type Server as Listener } from 'node:net'

// What our servers have in common: they listen on loopback only, and answer only those who hold this start's key.

export interface Listening {
  readonly port: number
  /** Accepts no further connections. */
  stop(): void
}

/**
 * Listens at the same port of 127.0.0.1 and ::1. A browser may try ::1 first, and would tell the key to any other
 * program that listens there.
 */
export async function listenOnLoopback(server: Server, port: number): Promise<Listening> {
  const other = createServer((socket) => server.emit('connection', socket))
  const shared = await listen(other, port, '::1').catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'EADDRINUSE') throw error
    return port // this machine has no IPv6
  })
  try {
    const ownPort = await listen(server, shared, '127.0.0.1')
    return {
      port: ownPort,
      stop() {
        other.close()
        server.close()
      },
    }
  } catch (error) {
    other.close()
    if (port !== 0 || (error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    return listenOnLoopback(server, port)
  }
}

function listen(server: Listener, port: number, address: string): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, address, () => {
      server.off('error', reject)
      resolve((server.address() as AddressInfo).port)
    })
  })
}

/**
 * The host name and port by which our page reaches one of our servers. Browsers send cookies to all ports of a host,
 * and other programs listen at 127.0.0.1: so the page has a host name of its own, which nobody knows without the key.
 * Browsers need no look-up for `.localhost`.
 */
export function ownHost(key: string, port: number): string {
  return `q${createHash('sha256').update(key).digest('hex').slice(0, 24)}.localhost:${port}`
}

/** The address at which the user opens the page. */
export const pageAddress = (key: string, port: number) => `http://${ownHost(key, port)}/?key=${key}`

// A cookie holds for all ports of a host, so its name contains the page's port.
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
