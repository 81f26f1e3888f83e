import { once } from 'node:events'
import { createReadStream } from 'node:fs'
import { readdir, readFile, stat } from 'node:fs/promises'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { extname, join, normalize } from 'node:path'
import { pipeline } from 'node:stream'
import { WebSocket, WebSocketServer } from 'ws'
import { within } from '../core/state/within.ts'
import { holdsKey, keyCookieName, listenOnLoopback, ownHost, refuse } from './loopback.ts'

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
}

export type RequestHandler = (request: IncomingMessage, response: ServerResponse, address: URL) => Promise<void> | void

export interface PageServer {
  readonly port: number
  close(): Promise<void>
}

const farewellMs = 1000

/**
 * Serves the page and its socket on loopback, to nobody but our own page. Any other page in any browser of this machine
 * could send requests here: each needs the key of this start (in the address once, then as a cookie), a `Host` that is
 * ours (against rebinding of names) and, where there is an `Origin`, our own.
 */
export async function servePage({
  folder,
  port,
  key,
  mediaPort,
  routes = {},
  attributes = {},
  onPage,
}: {
  folder: string
  port: number
  key: string
  /** The port of the media server, from where the page may fetch streams. */
  mediaPort?: number
  /** Handlers by the first segment of the path. */
  routes?: Record<string, RequestHandler>
  /** `data-` attributes of the page's root element, for what the page must know before its socket is open. */
  attributes?: Record<string, string>
  onPage: (socket: WebSocket) => void
}): Promise<PageServer> {
  const built = await readBuilt(folder)
  const server = createServer((request, response) => {
    handle(request, response).catch(() => {
      if (response.headersSent) response.destroy()
      else refuse(response, 500)
    })
  })
  const { port: ownPort, stop } = await listenOnLoopback(server, port)
  const ownName = ownHost(key, ownPort)
  const policy = contentPolicy(ownName, mediaPort === undefined ? '' : `http://${ownHost(key, mediaPort)}`)

  const isOurs = (request: IncomingMessage, given: string | null) => {
    const { host, origin } = request.headers
    return (
      host === ownName &&
      (origin === undefined || origin === `http://${host}`) &&
      holdsKey(request, ownPort, key, given)
    )
  }

  async function handle(request: IncomingMessage, response: ServerResponse) {
    const address = new URL(request.url ?? '/', 'http://host')
    const givenKey = address.searchParams.get('key')
    // A visitor who comes to 127.0.0.1 with the key is sent to our own name, and gets no cookie before: other programs
    // at 127.0.0.1 would get it, too.
    if (request.headers.host === `127.0.0.1:${ownPort}` && givenKey && holdsKey(request, ownPort, key, givenKey)) {
      const Location = `http://${ownName}${address.pathname}${address.search}`
      return void response.writeHead(303, { Location, 'Cache-Control': 'no-store' }).end()
    }
    if (!isOurs(request, givenKey)) return refuse(response, 403)
    if (givenKey !== null) {
      // The key leaves the address at once: addresses are shown, copied and kept in a history.
      address.searchParams.delete('key')
      response.writeHead(303, {
        'Set-Cookie': `${keyCookieName(ownPort)}=${key}; HttpOnly; SameSite=Strict; Path=/`,
        Location: address.pathname + address.search,
        'Cache-Control': 'no-store',
      })
      return void response.end()
    }
    const route = address.pathname.split('/')[1]!
    if (Object.hasOwn(routes, route)) return routes[route]!(request, response, address)
    if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(response, 405)
    // Addresses such as /playlists, and wrong ones, belong to the page's own navigation.
    const isVisit = extname(address.pathname) === '' || request.headers.accept?.includes('text/html') === true
    // A cached worker would keep the content policy of an earlier start, which names another port for streams.
    const isWorker = request.headers['sec-fetch-dest'] === 'worker'
    await sendFile(response, address.pathname, isVisit, isWorker)
  }

  async function sendFile(response: ServerResponse, pathname: string, isVisit: boolean, isWorker: boolean) {
    const path = join(folder, normalize(readPath(pathname)))
    const kept = built.get(path)
    const isFile = kept !== undefined || ((await stat(path).catch(() => null))?.isFile() ?? false)
    const html = built.get(join(folder, 'index.html'))
    const isPage = !isFile && isVisit && html !== undefined
    if (!isFile && !isPage) return refuse(response, 404)
    response.writeHead(200, {
      'Content-Type': isPage ? types['.html'] : (types[extname(path)] ?? 'application/octet-stream'),
      // Built files carry a hash of their content in the name.
      'Cache-Control': pathname.startsWith('/assets/') && !isWorker ? 'max-age=31536000, immutable' : 'no-cache',
      'Content-Security-Policy': policy,
      'X-Content-Type-Options': 'nosniff',
      'Referrer-Policy': 'no-referrer',
      'Cross-Origin-Opener-Policy': 'same-origin',
      'Cross-Origin-Resource-Policy': 'same-origin',
    })
    if (kept) return void response.end(kept)
    if (!isPage) return void pipeline(createReadStream(path), response, () => {})
    const data = Object.entries(attributes).map(([name, value]) => ` data-${name}="${value}"`)
    response.end(html.toString().replace('<html', `<html${data.join('')}`))
  }

  const sockets = new WebSocketServer({ noServer: true, maxPayload: 64 * 1024 * 1024 })
  server.on('upgrade', (request, socket, head) => {
    if (request.headers.origin === undefined || !isOurs(request, null)) {
      // The refused client may be gone already, and an error that nobody handles would end the host.
      socket.on('error', () => {})
      socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n')
      return
    }
    sockets.handleUpgrade(request, socket, head, onPage)
  })

  return {
    port: ownPort,
    async close() {
      const closed = once(server, 'close')
      stop()
      // Closing sockets still have to tell their pages the reason. Without it, a page would wait for the next start.
      const told = [...sockets.clients].filter(({ readyState }) => readyState === WebSocket.CLOSING)
      const heard = told.map((client) => new Promise((resolve) => client.once('close', resolve)))
      await within(farewellMs, Promise.all(heard))
      for (const client of sockets.clients) client.terminate()
      server.closeAllConnections()
      await closed
    },
  }
}

/**
 * The page's files by path, as they are when the host starts. An update replaces the folder while this host may still
 * record for hours. Its page then still gets all its parts from this version, also those that it first needs later.
 */
async function readBuilt(folder: string): Promise<ReadonlyMap<string, Buffer>> {
  const assets = await readdir(join(folder, 'assets')).catch(() => [])
  const names = ['index.html', ...assets.filter((name) => !name.endsWith('.map')).map((name) => join('assets', name))]
  const read = names.map(async (name) => [join(folder, name), await readFile(join(folder, name))] as const)
  const files = await Promise.allSettled(read)
  return new Map(files.flatMap((file) => (file.status === 'fulfilled' ? [file.value] : [])))
}

function readPath(pathname: string): string {
  try {
    return decodeURIComponent(pathname)
  } catch {
    return pathname // names no file of ours
  }
}

const contentPolicy = (ownName: string, mediaOrigin: string) =>
  [
    "default-src 'none'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "font-src 'self'",
    `media-src 'self' blob: ${mediaOrigin}`,
    "worker-src 'self' blob:",
    `connect-src 'self' ws://${ownName} ${mediaOrigin}`,
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join('; ')
