/*
 * Serves one `Portal` over HTTP on this machine: paths below `/api/v1/` are for devices, the
 * others go to the page. For a device, `answer` reads the body, plays the faults that concern the
 * connection or the whole answer, and calls `serve`, which checks the device id and the key before
 * it touches playlists. `serve` and its helpers throw `Refused`, which `answer` turns into an
 * error for the device. As the page changes the same object, a fault switched on there counts from
 * the next request.
 */
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { portalPage } from './page.ts'
import { newKey, Portal, type NewEntry, type PortalDevice, type PortalEntry, type PortalFault } from './portal.ts'

export interface RunningPortal extends Portal {
  /** The address of the interface for devices: the value of `API_BASE_URL`. */
  readonly address: string
  /** Method and path of each request, oldest first. */
  readonly requests: string[]
  /**
   * Breaks open connections as well, so requests still waiting for an answer fail.
   */
  close(): Promise<void>
}

/** A stand-in for the web portal on this machine, for tests and for trying things by hand. */
export async function startPortal(port = 0, ownEntries?: readonly NewEntry[]): Promise<RunningPortal> {
  const portal = new Portal(ownEntries)
  const requests: string[] = []
  const server = createServer((request, response) => {
    // Errors other than `Refused` end here, such as a body that is not JSON.
    answer(portal, request, response, requests).catch((error: unknown) => response.writeHead(500).end(String(error)))
  })
  server.listen(port, '127.0.0.1')
  // Port 0 lets the system choose, so the port is known only after this. If the port is taken,
  // `once` rejects, and so does `startPortal`.
  await once(server, 'listening')
  // The members are added to the portal itself, not to a copy: a caller who changes `faults` or
  // `devices` changes what the server does.
  return Object.assign(portal, {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/api/v1`,
    requests,
    async close() {
      // Without this, `close` would wait for connections that the silent or slow portal still
      // holds.
      server.closeAllConnections()
      server.close()
      await once(server, 'close')
    },
  })
}

async function answer(portal: Portal, request: IncomingMessage, response: ServerResponse, requests: string[]) {
  const { method = 'GET', headers } = request
  const url = new URL(request.url ?? '/', 'http://portal')
  const body = await text(request)
  if (!url.pathname.startsWith('/api/v1/')) return portalPage(portal, method, url, body, response)

  const path = url.pathname.slice('/api/v1'.length)
  // Noted before any fault applies, so requests that get no answer are listed too. Requests for
  // the page are not, and the path has neither `/api/v1` nor a query.
  requests.push(`${method} ${path}`)
  const has = (fault: PortalFault) => portal.faults.has(fault)
  const send = (status: number, answered: object) => {
    response.writeHead(status, { 'Content-Type': 'application/json' })
    const answerText = JSON.stringify(answered)
    if (has('slow')) sendSlowly(response, answerText)
    else response.end(answerText)
  }
  if (has('silent')) {
    // Requests that came while the portal was silent get no answer later either.
    while (has('silent') && !response.destroyed) await wait(100)
    return request.socket.destroy()
  }
  // `readOnly` stops every method but GET, so a new device can't fetch its key either.
  if (has('unavailable') || (has('readOnly') && method !== 'GET'))
    return send(503, { ok: false, error: { code: 'server_error', message: 'Later' } })
  // The status stays 200, so a device notices only when it reads the body.
  if (has('noJson')) return response.end('<html>Welcome</html>')
  try {
    const data = serve(portal, { method, path, headers, sent: body === '' ? {} : (JSON.parse(body) as Sent) })
    // This comes after `serve`, so the change is already made when the connection breaks.
    if (has('lostAnswer')) return request.socket.destroy()
    send(200, { ok: true, data })
  } catch (error) {
    if (!(error instanceof Refused)) throw error
    // Refused content has an answer of another form, with `detail` in place of `ok` and `error`.
    if (error.code === null) return send(422, { detail: 'This playlist is not taken' })
    send(error.status, { ok: false, error: { code: error.code, message: 'Refused' } })
  }
}

/**
 * Sends a character each second: `{}` takes two seconds. The timer must stop on `close`, which
 * also comes when the client leaves early.
 */
function sendSlowly(response: ServerResponse, answer: string) {
  let sent = 0
  const timer = setInterval(() => {
    response.write(answer.charAt(sent++))
    if (sent >= answer.length) response.end()
  }, 1000)
  response.once('close', () => clearInterval(timer))
}

/**
 * A null `code` stands for refused content.
 */
class Refused extends Error {
  readonly status: number
  readonly code: string | null
  constructor(status: number, code: string | null) {
    super(code ?? 'content')
    this.status = status
    this.code = code
  }
}

/**
 * Devices send the name as `display_name`, which `content` turns into `name`.
 */
type Sent = Partial<Omit<PortalEntry, 'name'>> & { display_name?: string }

interface DeviceRequest {
  method: string
  path: string
  headers: IncomingMessage['headers']
  sent: Sent
}

function serve(portal: Portal, { method, path, headers, sent }: DeviceRequest): object {
  const id = headers['x-device-id']
  if (typeof id !== 'string' || !/^[0-9A-F]{2}(:[0-9A-F]{2}){5}$/.test(id)) throw new Refused(400, 'device_id_invalid')
  // The first request with a valid id creates the device, even if its key is then refused.
  const device = portal.deviceOf(id)
  // This must come before `checkKey`, since a new device has no key to send. Until the first use,
  // each call gives the same key.
  if (path === '/portal/key' && method === 'POST') {
    if (device.isKeyUsed) throw new Refused(403, 'portal_key_missing')
    return { portal_key_plain: device.key }
  }
  checkKey(device, headers['x-portal-key'], portal.faults.has('revokedKey'))
  if (path === '/portal/key/rotate' && method === 'POST') {
    // Asking again before the new key is used returns the same one, and the old key works until
    // then.
    device.nextKey ??= newKey()
    return { portal_key_plain: device.nextKey }
  }
  const [, entryId] = /^\/playlists(?:\/(\d+))?$/.exec(path) ?? []
  if (entryId === undefined) {
    if (method === 'GET') return { playlists: listed(device, portal.faults.has('entryWithoutId')) }
    // A device that repeats a request after a lost answer gets the entry made the first time, even
    // when the portal is full.
    const known = device.entries.find(({ client_ref }) => client_ref === sent.client_ref)
    if (!known && portal.faults.has('full')) throw new Refused(409, 'playlist_cap_reached')
    return { playlist: known ?? portal.add(device, { ...content(portal, sent), client_ref: sent.client_ref }) }
  }
  const entry = device.entries.find((one) => one.id === Number(entryId))
  if (!entry || portal.faults.has('unknownEntry')) throw new Refused(404, 'playlist_not_found')
  if (entry.locked) throw new Refused(423, 'playlist_locked')
  if (entry.manage_source === 'reseller') throw new Refused(403, 'playlist_reseller_managed')
  // `content` wants a whole playlist, so a PATCH with only a new name is refused with 400.
  if (method === 'PATCH') return { playlist: portal.change(entry, content(portal, sent)) }
  device.entries = device.entries.filter((one) => one !== entry)
  return {}
}

/**
 * Takes the present key or the pending one. With key 111111 and next key 222222, the first use of
 * 222222 makes it the key, and 111111 gets 401 from then on.
 */
function checkKey(device: PortalDevice, key: unknown, isRevoked: boolean) {
  if (isRevoked || (key !== device.key && (device.nextKey === null || key !== device.nextKey)))
    throw new Refused(401, 'portal_key_invalid')
  device.isKeyUsed = true
  if (key === device.nextKey) {
    device.key = device.nextKey!
    device.nextKey = null
  }
}

function listed({ entries }: PortalDevice, isWithoutId: boolean): object[] {
  // JSON leaves out a member that is undefined. The copy keeps the id in the stored entry.
  return entries.map((entry, i) => (isWithoutId && i === 0 ? { ...entry, id: undefined } : entry))
}

function content(portal: Portal, { display_name: name, kind, host, username, password, m3u_url }: Sent) {
  if (portal.faults.has('refusedContent')) throw new Refused(422, null)
  // An `xtream` playlist needs host, username and password, an `m3u_url` one its address. Without
  // a known kind it is not whole.
  const isWhole = kind === 'xtream' ? host && username && password : kind === 'm3u_url' && m3u_url
  if (!name || !isWhole) throw new Refused(400, 'playlist_validation_failed')
  return { name, kind: kind!, host, username, password, m3u_url }
}
