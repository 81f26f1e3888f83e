/*
 * Runs the provider: two servers with one listener, which share the catalogue, the media, the
 * fault switches and the lists of requests and open streams. `serve` records a request, finds its
 * route, checks the login and lets the fault switches answer in place of the route or through it;
 * `send` then writes the result. Requests to `/control` branch off before all that. The closing of
 * a response drives the rest: it stamps the record, aborts the request's signal and takes the
 * stream off the list.
 */
import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { selfSignedCertificate } from '../certificate.ts'
import { jsonAnswer, refusal, type Answer } from './answer.ts'
import { Catalogue, usualChannels, type CatalogueSize } from './catalogue.ts'
import { BrokenConnection, faults, FaultSwitches, isFaultName, refusedLogin, type ProviderRequest } from './faults.ts'
import { Media } from './media.ts'
import { findRoute } from './routes.ts'

export interface ProviderOptions extends Partial<CatalogueSize> {
  /** The port to listen on: by default any free one. */
  port?: number
  host?: string
  username?: string
  password?: string
  /** With a certificate that this provider signs itself, by the `openssl` command. */
  https?: boolean
}

interface RecordedRequest {
  method: string
  path: string
  headers: IncomingHttpHeaders
  openedAt: Date
  status?: number
  /** Undefined while the connection is open. */
  closedAt?: Date
}

export interface SampleProvider {
  /** The provider's address, which is also the server address of its Xtream Codes accounts. */
  address: string
  playlistAddress: string
  guideAddress: string
  username: string
  password: string
  /** The certificate for clients that should trust the provider. Undefined without `https`. */
  certificate: string | undefined
  /**
   * The same object that `POST /control` works on, so a change by either way holds for both.
   */
  faults: FaultSwitches
  /** The latest requests, oldest first. The list may be emptied. */
  requests: RecordedRequest[]
  /** Live streams and films that are being sent. */
  readonly openStreams: number
  close(): Promise<void>
}

const keptRequests = 10_000

/** An IPTV provider on this machine, for tests and for trying things by hand. */
export async function startProvider(options: ProviderOptions = {}): Promise<SampleProvider> {
  const { port = 0, host = '127.0.0.1', username = 'demo', password = 'demo', https = false } = options
  const { channels = usualChannels, movies = 60, series = 20, guideChannels = 500 } = options
  const catalogue = new Catalogue({ channels, movies, series, guideChannels })
  const media = new Media(catalogue)
  const switches = new FaultSwitches()
  const requests: RecordedRequest[] = []
  // Holds the request objects themselves, so two streams of one account count as two.
  const streams = new Set<ProviderRequest>()
  /** When the last stream of each account ended. */
  const lastEnds = new Map<string | undefined, number>()
  const certificate = https ? selfSignedCertificate(host) : undefined

  const listener = (incoming: IncomingMessage, outgoing: ServerResponse) => {
    serve(incoming, outgoing).catch((error: unknown) => {
      // Clients that leave and connections broken on purpose are part of normal work and aren't
      // logged.
      if (isClientGone(error) || error instanceof BrokenConnection) return
      console.error('sample provider:', incoming.url, error)
      // Once the head is out, the status can't be changed any more, so the error is only logged.
      if (!outgoing.headersSent) outgoing.writeHead(500).end(String(error))
    })
  }
  const scheme = certificate ? 'https' : 'http'
  const listen = async (onPort: number) => {
    // One text holds both the key and the certificate, which is why it is passed twice.
    const server = certificate
      ? createSecureServer({ key: certificate, cert: certificate }, listener)
      : createServer(listener)
    server.listen(onPort, host)
    // `once` rejects if the server emits an error first, so a port in use makes `startProvider`
    // reject.
    await once(server, 'listening')
    // With port 0 the system chooses, and only the listening server knows the result.
    return { server, port: (server.address() as AddressInfo).port }
  }
  const main = await listen(port)
  // The second port stands for another server, to which some faults lead.
  const second = await listen(0)
  const address = `${scheme}://${host}:${main.port}`

  async function serve(incoming: IncomingMessage, outgoing: ServerResponse) {
    const { method = 'GET', url: path = '/', headers } = incoming
    // Lists name the address by which the client came, since the client may sit on another device.
    const url = new URL(path, `${scheme}://${headers.host ?? `${host}:${main.port}`}`)
    // Leaves before the request is recorded and before faults are applied, so no fault can block
    // the way to switch it off.
    if (url.pathname.startsWith('/control'))
      return send(await control(method, url.pathname, incoming), method, outgoing)

    const record: RecordedRequest = { method, path, headers, openedAt: new Date() }
    requests.push(record)
    if (requests.length > keptRequests) requests.shift()
    const gone = new AbortController()
    // Comes after a complete answer as well as after a lost connection. The abort tells a live
    // stream to stop.
    outgoing.once('close', () => {
      record.closedAt = new Date()
      gone.abort()
    })

    const route = findRoute(url, headers.range, { base: url.origin, username, password }, catalogue, media)
    if (!route) return send(refusal(404, 'Not found'), method, outgoing, record)
    const { kind, login } = route
    // The same path and query on the second port. A request that already came in there gets no
    // other address, so a fault can't send it round in circles.
    const otherUrl = new URL(url)
    otherUrl.port = String(second.port)
    // Counted before this request joins the set, so it holds only the account's other streams.
    const own = [...streams].filter(({ username }) => username === login?.username)
    const request: ProviderRequest = {
      kind,
      path,
      username: login?.username,
      openedAt: record.openedAt.getTime(),
      account: userInfo(login?.username ?? username, password, own.length),
      otherStreams: own.length,
      lastEndAt: lastEnds.get(login?.username) ?? 0,
      otherAddress: url.port === otherUrl.port ? undefined : otherUrl.href,
      signal: gone.signal,
    }
    if (kind === 'live' || kind === 'film') {
      // Joins before the answer is awaited, so that a request arriving meanwhile already sees this
      // one.
      streams.add(request)
      outgoing.once('close', () => {
        // `delete` is false for a stream that was taken out earlier because it was refused. Such a
        // request doesn't count as the end of a stream.
        if (streams.delete(request)) lastEnds.set(request.username, Date.now())
      })
    }
    // The name of a fault is also a valid user name, with the same password. Routes without a
    // login are open to anyone.
    const isWelcome =
      !login || (login.password === password && (login.username === username || isFaultName(login.username)))
    // The route's answer is passed as a function, so no media is prepared until it is called. A
    // refused login reaches neither the switches nor the route.
    const answer = isWelcome ? await switches.answer(request, async () => route.answer(request)) : refusedLogin(kind)
    // Refusals and plain text aren't streams. Without this, a film refused for a second connection
    // would count as open until its response closed.
    if (answer.status >= 400 || answer.headers['content-type'] === 'text/plain') streams.delete(request)
    await send(answer, method, outgoing, record)
  }

  async function control(method: string, pathname: string, incoming: IncomingMessage): Promise<Answer> {
    if (pathname === '/control/requests') return jsonAnswer(requests)
    if (method === 'POST') {
      const command = parseCommand(await text(incoming))
      // `set` is looked at first, so a command with both keys only sets.
      if (isFaultName(command?.set)) switches.set(command.set, command)
      else if (isFaultName(command?.clear)) switches.clear(command.clear)
      else if (command?.clear === true) switches.clear()
      else return refusal(400, 'Send {"set": NAME}, {"clear": NAME} or {"clear": true}; GET /control lists the names')
    }
    // Also the answer to a successful POST, which thus shows the state after the change.
    return jsonAnswer({
      active: switches.active,
      openStreams: streams.size,
      faults: Object.fromEntries(Object.entries(faults).map(([name, { does, touches }]) => [name, { does, touches }])),
    })
  }

  return {
    address,
    playlistAddress: `${address}/playlist.m3u`,
    guideAddress: `${address}/guide.xml`,
    username,
    password,
    certificate,
    faults: switches,
    requests,
    // A getter, so that each read gives the current count.
    get openStreams() {
      return streams.size
    },
    async close() {
      media.close()
      await Promise.all(
        [main, second].map(async ({ server }) => {
          // Listens before closing, so that the event can't be missed. `close` alone waits for
          // open connections, and a playing live stream would hold it up, so they are cut.
          const closed = once(server, 'close')
          server.close()
          server.closeAllConnections()
          await closed
        }),
      )
    },
  }
}

async function send(answer: Answer, method: string, outgoing: ServerResponse, record?: RecordedRequest) {
  if (record) record.status = answer.status
  outgoing.writeHead(answer.status, answer.headers)
  // The body is never read, so a film's file isn't opened.
  if (method === 'HEAD') {
    outgoing.end()
    return
  }
  // A frozen stream sends its head all the same.
  outgoing.flushHeaders()
  await pipeline(answer.body, outgoing)
}

/**
 * Matches on the code alone; an error without one becomes the text "undefined" and is reported.
 */
function isClientGone(error: unknown) {
  const { code } = error as NodeJS.ErrnoException
  return /^(ABORT_ERR|ERR_STREAM_.*|ECONNRESET|EPIPE)$/.test(String(code))
}

/**
 * The dates are reckoned from now, in whole seconds: created 100 days ago, expiring in 200, so the
 * account never runs out.
 */
function userInfo(username: string, password: string, openStreams: number): ProviderRequest['account'] {
  const now = Math.floor(Date.now() / 1000)
  return {
    username,
    password,
    message: '',
    auth: 1,
    status: 'Active',
    exp_date: String(now + 200 * 86_400),
    is_trial: '0',
    active_cons: String(openStreams),
    created_at: String(now - 100 * 86_400),
    max_connections: '5',
  }
}

interface Command {
  set?: unknown
  clear?: unknown
  only?: string
  times?: number
  seconds?: number
  status?: number
}

function parseCommand(body: string): Command | undefined {
  try {
    return JSON.parse(body) as Command
  } catch {
    // Text that isn't JSON fits no command, so `control` answers it with 400.
    return undefined
  }
}
