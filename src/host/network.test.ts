import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { configureLogger } from '../core/log/logger.ts'
import { HttpFailure, type HttpClient, type HttpRequest } from '../core/network/http.ts'
import { createHttpClient, createSourceHttpClient, streamTransport } from '../core/network/provider_client.ts'
import { readText } from '../core/network/response_body.ts'
import type { NetworkHealth } from '../core/network/network_health.ts'
import { SettingsStore } from '../core/settings/settings_store.ts'
import { closedPort, serveForTest } from '../platform/node/fixture_server.ts'
import { httpTransport } from '../platform/node/http_transport.ts'
import { networkServices } from './network.ts'
import { PreferencesFile } from './preferences.ts'

configureLogger({ print: () => {} })

let home: string
beforeEach(async () => void (home = await mkdtemp(join(tmpdir(), 'qorvane-network-'))))
afterEach(() => rm(home, { recursive: true }))

/**
 * Starts the services of a network whose own look-up finds no name that ends in ".test". A resolver over HTTPS finds
 * them.
 */
async function startNetwork() {
  const doh = { isDown: false, asked: [] as (string | null)[] }
  const { origin } = await serveForTest((request, response) => {
    if (doh.isDown) return request.socket.destroy()
    const { pathname, searchParams } = new URL(request.url!, 'http://doh')
    // The first resolver answers with a web page, so the second one has to be asked.
    if (pathname === '/first') return response.end('<html>')
    const name = searchParams.get('name')
    doh.asked.push(name)
    const alias = { name, type: 5, data: 'alias.test.' }
    const answer = { Status: 0, Answer: [alias, { name, type: 1, data: '127.0.0.1' }] }
    response.end(JSON.stringify(name === 'unknown.test' ? { Status: 3 } : answer))
  })
  await writeFile(join(home, '.env'), `DOH_FIRST_URL=${origin}/first\nDOH_SECOND_URL="${origin}/second?ct=json"\n`)
  // The tests' own environment names resolvers that never answer, and would come before `.env`.
  vi.stubEnv('DOH_FIRST_URL', undefined).stubEnv('DOH_SECOND_URL', undefined)
  const platform = await networkServices(home)
  vi.unstubAllEnvs()

  const preferences = new PreferencesFile(join(home, 'preferences.json'))
  const settings = await SettingsStore.load(preferences)
  const waits: number[] = []
  const sent: HttpRequest[] = []
  const http: HttpClient = (request) => {
    sent.push(request)
    return httpTransport(request)
  }
  const customHeaders = { Referer: 'http://tv', Cookie: 'id=1', 'X-Key': '7' }
  const playlist = { host: 'http://tv.test', m3uUrl: null, userAgent: 'Exoplayer', customHeaders }
  const client = (retry = true) =>
    createSourceHttpClient({ http, settings, platform: { hostLookup: lookupOf(platform) } }, playlist, {
      retry,
      wait: async (ms) => void waits.push(ms),
    })
  return { doh, platform, settings, waits, sent, client }
}

const lookupOf = ({ hostLookup }: Awaited<ReturnType<typeof networkServices>>) => ({
  resolve: (host: string) => hostLookup.resolve(host),
  resolveStreamHost: (address: string, headers: Readonly<Record<string, string>>) =>
    hostLookup.resolveStreamHost(address, headers),
})

const kindOf = (work: Promise<unknown>) => work.catch((error: HttpFailure) => error.kind)

test('a request without an answer is sent three times, with growing pauses', async () => {
  const { client, waits } = await startNetwork()
  const { origin, requests } = await serveForTest((request, response) => {
    if (request.url === '/drops') request.socket.destroy()
    else if (request.url !== '/stalls') response.writeHead(502).end()
  })
  const ask = async (url: string, retry?: boolean) => {
    requests.length = waits.length = 0
    const kind = await kindOf(client(retry)({ url, ...(url.endsWith('/stalls') && { receiveTimeoutMs: 50 }) }))
    return { kind, requests: requests.length, waits: waits.map((ms) => Math.round(ms / 1000)) }
  }
  expect(await ask(`http://127.0.0.1:${await closedPort()}`)).toMatchObject({ kind: 'connectionError', waits: [1, 4] })
  expect(await ask(`${origin}/drops`)).toEqual({ kind: 'connectionError', requests: 3, waits: [1, 4] })
  expect(await ask(`${origin}/stalls`)).toEqual({ kind: 'receiveTimeout', requests: 3, waits: [1, 4] })
  expect(await ask(`${origin}/stalls`, false)).toEqual({ kind: 'receiveTimeout', requests: 1, waits: [] })
  expect(await ask(`${origin}/fails`)).toMatchObject({ kind: { status: 502 }, requests: 1, waits: [] })
})

test('a time-out that the user changes counts for the next request', async () => {
  const { client, settings, sent, platform } = await startNetwork()
  const { origin } = await serveForTest((_, response) => response.end())
  const ask = client()
  await ask({ url: origin })
  await settings.set('playback.connect_timeout_seconds', 15)
  await settings.set('playback.receive_timeout_seconds', 1000)
  await ask({ url: origin })
  expect(sent.map(({ connectTimeoutMs, receiveTimeoutMs }) => [connectTimeoutMs, receiveTimeoutMs])).toEqual([
    [10_000, 20_000],
    [15_000, 120_000],
  ])

  // The first answer may take as long as the longer of the two time-outs. If that is the one for connecting, the
  // failure is a `connectTimeout`.
  const send = vi.fn<HttpClient>().mockRejectedValue(new HttpFailure('receiveTimeout', 'nothing heard'))
  const silent = createHttpClient({ http: send, settings, platform }, {}, { retry: false })
  expect(await kindOf(silent({ url: origin }))).toBe('receiveTimeout')
  await settings.set('playback.connect_timeout_seconds', 60)
  await settings.set('playback.receive_timeout_seconds', 5)
  expect(await kindOf(silent({ url: origin }))).toBe('connectTimeout')
  expect(send.mock.calls.map(([{ answerTimeoutMs }]) => answerTimeoutMs)).toEqual([120_000, 60_000])
  await kindOf(streamTransport(send, settings)({ url: origin }))
  expect(send).toHaveBeenCalledWith({
    url: origin,
    connectTimeoutMs: 60_000,
    answerTimeoutMs: 60_000,
    receiveTimeoutMs: 5000,
  })
})

test('hosts that the system can’t find are reached over HTTPS look-ups, each by its own name', async () => {
  const { client, waits, doh } = await startNetwork()
  const other = await serveForTest((_, response) => response.end('arrived'))
  const first = await serveForTest(({ url }, response) => {
    const location = url === '/start' ? '/next' : `http://cdn.test:${other.port}/file`
    response.writeHead(302, { Location: location }).end()
  })
  const response = await client()({ url: `http://tv.test:${first.port}/start` })
  expect(await readText(response, 100)).toBe('arrived')
  expect(response.url).toBe(`http://cdn.test:${other.port}/file`)
  expect([...first.requests, ...other.requests].map(({ url, headers }) => [url, headers.host])).toEqual([
    ['/start', `tv.test:${first.port}`],
    ['/next', `tv.test:${first.port}`],
    ['/file', `cdn.test:${other.port}`],
  ])
  // The headers of the login go only to the provider's host. Another host gets none of them, whether a redirect leads
  // there or its address is opened directly, as for a guide.
  await (await client()({ url: response.url })).body.cancel()
  const login = { cookie: 'id=1', 'x-key': '7' }
  for (const { headers } of first.requests) expect(headers).toMatchObject(login)
  expect(other.requests).toHaveLength(2)
  for (const { headers } of other.requests) {
    expect(headers).toMatchObject({ 'user-agent': 'ExoPlayerLib/2.19.1', referer: 'http://tv' })
    for (const name of Object.keys(login)) expect(headers).not.toHaveProperty(name)
  }
  expect(doh.asked).toEqual(['tv.test', 'cdn.test'])
  expect(waits).toEqual([])
})

test('a stream’s address is replaced only where the system can’t find its host', async () => {
  const { platform } = await startNetwork()
  const resolve = (address: string) => platform.hostLookup.resolveStreamHost(address, { 'X-Own': 'a', host: 'old' })
  const headers = { 'X-Own': 'a', host: 'old' }
  expect(await resolve('http://tv.test:8080/live/a/b/1.ts?c=d')).toEqual({
    address: 'http://127.0.0.1:8080/live/a/b/1.ts?c=d',
    headers: { 'X-Own': 'a', Host: 'tv.test:8080' },
  })
  for (const address of [
    'https://tv.test/1.ts',
    'http://unknown.test/1.ts',
    'http://localhost/1.ts',
    'http://10.0.0.1/1.ts',
    'http://[::1]/1.ts',
    'rtsp://tv.test/1',
    '/recordings/1.ts',
  ]) {
    expect(await resolve(address)).toEqual({ address, headers })
  }
})

test('dead names lead to offline; the network’s own probes notice that it is back', async () => {
  const { client, platform, doh } = await startNetwork()
  const told: NetworkHealth[] = []
  const stop = new AbortController()
  onTestFinished(() => stop.abort())
  platform.networkHealth.listen((health) => told.push(health), stop.signal).catch(expect.unreachable)

  doh.isDown = true
  const port = await closedPort()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  for (const host of ['a.test', 'a.test', 'b.test', 'c.test']) {
    expect(await kindOf(client(false)({ url: `http://${host}:${port}` }))).toBe('connectionError')
  }
  expect(told).toEqual(['online', 'degraded', 'offline'])

  vi.advanceTimersByTime(20_000)
  expect(await platform.networkHealth.probeOnce()).toBe(false)
  doh.isDown = false
  vi.advanceTimersByTime(39_999)
  expect(doh.asked).toEqual([])
  vi.advanceTimersByTime(1)
  expect(await platform.networkHealth.probeOnce()).toBe(true)
  expect(told.at(-1)).toBe('online')
  expect(doh.asked).toHaveLength(1)
})
