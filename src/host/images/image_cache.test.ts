import { existsSync, linkSync } from 'node:fs'
import { mkdir, mkdtemp, readdir, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { picture } from '../../../tools/provider/picture.ts'
import { configureLogger } from '../../core/log/logger.ts'
import { cachedImageAddress, pictureSourceOf, setPictureSource } from '../../core/network/images.ts'
import { UserAgentPresets } from '../../core/network/request_headers.ts'
import { closedPort, serveForTest } from '../../platform/node/fixture_server.ts'
import { httpTransport } from '../../platform/node/http_transport.ts'
import { ImageCache } from './image_cache.ts'
import { imageRoute } from './image_route.ts'

configureLogger({ print: () => {} })

const png = picture(7, 32, 32)
// The head of this file claims more pixels than any picture may have.
const huge = Buffer.from(png)
huge.writeUInt32BE(12_000, 16)
huge.writeUInt32BE(12_000, 20)
const never = new AbortController().signal

/** The server of a playlist in this network. Its pictures may come from this network, too. */
const near = 'http://127.0.0.1:8080'

let home: string
beforeEach(async () => void (home = await mkdtemp(join(tmpdir(), 'qorvane-images-'))))
afterEach(() => rm(home, { recursive: true, force: true }))

function makeCache(hasRoom = true, http = httpTransport) {
  const failures: string[] = []
  const health = {
    reportHostSuccess: async () => {},
    reportHostFailure: async (host: string, kind: string) => void failures.push(`${host} ${kind}`),
  }
  const cache = new ImageCache(
    home,
    http,
    async () => [],
    health,
    () => hasRoom,
  )
  const find = (address: string, signal = never, patienceMs = 10_000, server = near) =>
    cache.find({ kind: 'logo', address, server }, patienceMs, signal)
  return { cache, find, failures }
}

/** Serves the pictures to a page. Returns a function that asks for one as the page does. */
async function serveImages(cache: ImageCache) {
  const route = imageRoute(cache)
  const page = await serveForTest((request, response) => {
    Promise.resolve(route(request, response, new URL(request.url!, 'http://host'))).catch(() => response.destroy())
  })
  return (address: string) => fetch(page.origin + cachedImageAddress(address, 'logo'))
}

test('the page gets pictures, and an error status for all else', async () => {
  const provider = await serveForTest(({ url }, response) => {
    const tooLarge = Buffer.concat([png, Buffer.alloc(3 * 1024 * 1024)])
    if (url === '/logo') response.writeHead(200, { 'Content-Type': 'text/plain' }).end(png)
    else if (url === '/script') response.end('<svg xmlns="http://www.w3.org/2000/svg"><script>alert(1)</script></svg>')
    else if (url === '/huge') response.end(huge)
    else if (url === '/torn') response.end(png.subarray(0, -20))
    else if (url === '/declared') response.writeHead(200, { 'Content-Length': tooLarge.length }).write(png)
    else if (url === '/undeclared') response.write(tooLarge)
    else response.writeHead(404).end(png)
  })
  const { cache, failures } = makeCache()
  const ask = await serveImages(cache)
  setPictureSource(() => ({ server: near }))

  const logo = await ask(`${provider.origin}/logo`)
  expect([logo.status, logo.headers.get('content-type'), logo.headers.get('x-content-type-options')]).toEqual([
    200,
    'image/png',
    'nosniff',
  ])
  expect(Buffer.from(await logo.arrayBuffer()).equals(png)).toBe(true)

  const dead = `http://127.0.0.1:${await closedPort()}/a`
  for (const [address, status] of [
    [`${provider.origin}/script`, 415],
    [`${provider.origin}/huge`, 413],
    [`${provider.origin}/torn`, 415],
    [`${provider.origin}/declared`, 413],
    [`${provider.origin}/undeclared`, 413],
    [`${provider.origin}/missing`, 404],
    [dead, 504],
    ['file:///etc/passwd', 400],
    ['', 400],
  ] as const) {
    expect([address, (await ask(address)).status]).toEqual([address, status])
  }
  expect(failures).toEqual(['127.0.0.1 socketError'])

  provider.requests.length = 0
  await ask(`${provider.origin}/missing`)
  expect(provider.requests, 'a broken address is not asked again at once').toHaveLength(0)
})

test('pictures are asked for with the playlist’s own user agent, whatever another one was refused', async () => {
  const { origin, requests } = await serveForTest(({ headers }, response) => {
    response.writeHead(headers['user-agent'] === UserAgentPresets.VLC ? 403 : 200).end(png)
  })
  const ask = await serveImages(makeCache().cache)
  for (const [path, userAgent, status, sent] of [
    ['a', 'VLC', 403, UserAgentPresets.VLC],
    ['a', 'مشغل/1', 200, 'مشغل/1'],
    ['b', 'TV\r\nX-Key: 1', 403, UserAgentPresets.VLC],
    ['b', 'TiviMate', 200, UserAgentPresets.TiviMate],
  ] as const) {
    const playlist = { host: near, m3uUrl: null, homeAddress: '127.0.0.1', userAgent, customHeaders: {} }
    setPictureSource(() => pictureSourceOf(playlist))
    expect((await ask(`${origin}/${path}`)).status, userAgent).toBe(status)
    expect(Buffer.from(requests.at(-1)!.headers['user-agent']!, 'latin1').toString()).toBe(sent)
    // Only another user agent is part of a picture's address. Otherwise the browser would load all pictures anew.
    expect(cachedImageAddress(origin, 'logo').includes('agent'), userAgent).toBe(status === 200)
  }
})

test('a broken address is asked again after a minute, though the clock was set back', async () => {
  const { origin, requests } = await serveForTest((_, response) => response.writeHead(404).end())
  const { find } = makeCache()
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  onTestFinished(() => void vi.useRealTimers())
  await expect(find(origin)).rejects.toThrow('404')
  vi.setSystemTime(Date.now() - 3_600_000)
  vi.advanceTimersByTime(61_000)
  await expect(find(origin)).rejects.toThrow('404')
  expect(requests).toHaveLength(2)
})

test.each([
  { server: 'http://provider.example', sees: 'nothing' },
  { server: null, sees: 'nothing' },
  { server: near, sees: 'it' },
  { server: 'http://localhost:8080/get.php', sees: 'it' },
  { server: 'http://[::ffff:192.168.1.1]', sees: 'it' },
])('a picture in this home, for a playlist of $server: the network sees $sees', async ({ server, sees }) => {
  const { port, requests } = await serveForTest((_, response) => response.end(png))
  const { cache, failures } = makeCache()
  for (const [index, host] of ['127.0.0.1', '[::ffff:127.0.0.1]', '2130706433', 'localhost'].entries()) {
    const found = cache.find({ kind: 'logo', address: `http://${host}:${port}/${index}`, server }, 10_000, never)
    if (sees === 'it') expect(await found, host).toEqual(png)
    else await expect(found, host).rejects.toThrow('in the network of this home')
  }
  expect([requests.length, failures]).toEqual([sees === 'it' ? 4 : 0, []])
})

test('pictures come back without a network, also after a restart', async () => {
  const { origin, requests } = await serveForTest((_, response) => response.end(png))
  await makeCache().find(`${origin}/a`)
  const { cache, find } = makeCache()
  expect(await find(`${origin}/a`)).toEqual(png)
  await cache.prefetchLogo(`${origin}/a`, { server: near }, never)
  expect(requests).toHaveLength(1)
  await cache.clearImageCache()
  await cache.prefetchLogo(`${origin}/a`, { server: near }, never)
  expect(requests).toHaveLength(2)
})

test('the logos of all playlists are kept, and on a disk without room for them none is fetched ahead', async () => {
  const { origin, requests } = await serveForTest((_, response) => response.end(png))
  const folder = join(home, 'logos')
  await mkdir(folder)
  await writeFile(join(folder, 'long unused'), png)
  await utimes(join(folder, 'long unused'), new Date(0), new Date(0))
  await writeFile(join(folder, '0'), png)
  for (let i = 1; i < 25_000; i++) linkSync(join(folder, '0'), join(folder, `${i}`))
  await makeCache().cache.prefetchLogo(`${origin}/a`, { server: near }, never)
  await expect.poll(() => existsSync(join(folder, 'long unused'))).toBe(false)
  expect(await readdir(folder)).toHaveLength(25_001)

  await makeCache(false).cache.prefetchLogo(`${origin}/b`, { server: near }, never)
  expect(requests).toHaveLength(1)
})

test('a fast scroll asks a provider for few logos at once, and for none that went by', async () => {
  const open: (() => void)[] = []
  const { origin, requests } = await serveForTest((_, response) => open.push(() => response.end(png)))
  const { find } = makeCache()
  const scrolling = new AbortController()
  const wentBy = Promise.allSettled(Array.from({ length: 1000 }, (_, i) => find(`${origin}/${i}`, scrolling.signal)))
  const shown = Promise.all(Array.from({ length: 10 }, (_, i) => find(`${origin}/shown${i}`)))
  await expect.poll(() => requests.length).toBe(4)
  scrolling.abort()
  await wentBy
  const answering = setInterval(() => {
    expect(open.length).toBeLessThanOrEqual(8)
    for (const answer of open.splice(0)) answer()
  }, 5)
  onTestFinished(() => clearInterval(answering))
  expect(await shown).toHaveLength(10)
  expect(requests.length).toBeLessThanOrEqual(14)
})

test('a slow picture is asked for once, however often the page comes back for it', async () => {
  let answer = () => {}
  const { origin, requests } = await serveForTest((_, response) => void (answer = () => response.end(png)))
  const { find } = makeCache()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  for (let round = 0; round < 3; round++) {
    expect(await find(`${origin}/a`, never, 100)).toBe(null)
    vi.advanceTimersByTime(9000)
  }
  const last = find(`${origin}/a`)
  expect(requests).toHaveLength(1)
  answer()
  expect(await last).toEqual(png)
  expect(requests).toHaveLength(1)
})

test('a slow server may take as long to accept a connection as to send its picture', async () => {
  const http = vi.fn<typeof httpTransport>().mockRejectedValue(new Error('nobody is there'))
  await expect(makeCache(true, http).find('http://tv.test/a')).rejects.toThrow('nobody')
  const { connectTimeoutMs, receiveTimeoutMs } = http.mock.calls[0]![0]
  expect([connectTimeoutMs, receiveTimeoutMs]).toEqual([30_000, 30_000])
})

test('a host that has had too many requests rests for two seconds', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const times: number[] = []
  const { origin } = await serveForTest((_, response) => {
    times.push(Date.now())
    if (times.length === 1) response.writeHead(429)
    response.end(png)
  })
  const { find } = makeCache()
  const found = find(`${origin}/a`)
  await expect.poll(() => vi.advanceTimersByTime(100) && times.length).toBe(2)
  expect(await found).toEqual(png)
  expect(times[1]! - times[0]!).toBeGreaterThanOrEqual(2000)
})

test('old pictures go, and one from last week is shown once more while the new one comes', async () => {
  const folder = join(home, 'images')
  await mkdir(folder, { recursive: true })
  const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000)
  for (let i = 0; i < 600; i++) {
    await writeFile(join(folder, `${i}`), png)
    await utimes(join(folder, `${i}`), daysAgo(i < 580 ? 1 + i / 1000 : 31), daysAgo(40))
  }
  let current = png
  const { origin } = await serveForTest((_, response) => response.end(current))
  const { cache } = makeCache()
  const find = () => cache.find({ kind: 'art', address: `${origin}/a`, server: near }, 10_000, never)
  await find()
  await expect.poll(() => readdir(folder)).toHaveLength(450)
  const kept = await readdir(folder)
  expect(kept.filter((name) => Number(name) > 449)).toEqual([])

  const own = join(
    folder,
    kept.find((name) => name.length === 64)!,
  )
  await utimes(own, new Date(), daysAgo(8))
  current = picture(8, 32, 32)
  expect(await find()).toEqual(png)
  await expect.poll(find).toEqual(current)
})
