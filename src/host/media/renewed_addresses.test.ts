import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { HttpClient } from '../../core/network/http.ts'
import { ProviderConnections } from './provider_connections.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const origin = 'http://tv.test'
const address = `${origin}/5.m3u8`

/** HLS whose playlists and segments are refused once their token is old. The first playlist always works. */
class TokenProvider {
  token = 1
  requests = 0
  first = 10

  readonly answer: HttpClient = async ({ url }) => {
    this.requests++
    const [, token, name] = /^http:\/\/edge\.test\/(\d+)\/(.+)$/.exec(url) ?? []
    const isRefused = url !== address && Number(token) !== this.token
    const body = new Response(isRefused ? 'Forbidden' : this.#contentOf(name)).body!
    return { status: isRefused ? 403 : 200, headers: {}, url, body }
  }

  #contentOf(name: string | undefined) {
    const edge = `http://edge.test/${this.token}`
    if (name === undefined) {
      const variants = ['sd', 'hd'].map((size) => `#EXT-X-STREAM-INF:BANDWIDTH=1\n${edge}/${size}.m3u8\n`)
      return `#EXTM3U\n#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="a",URI="${edge}/sound.m3u8"\n${variants.join('')}`
    }
    if (!name.endsWith('.m3u8')) return name
    const segments = [0, 1, 2].map((i) => `#EXTINF:4,\n${this.first + i}.ts?of=${name.slice(0, -5)}\n`)
    return `#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:${this.first}\n#EXT-X-KEY:METHOD=AES-128,URI="key"\n${segments.join('')}`
  }
}

test('HLS goes on with the addresses that it knows when their tokens have expired', async () => {
  const provider = new TokenProvider()
  const lookup = { resolveStreamHost: async (url: string) => ({ address: url, headers: {} }) }
  const { signal } = new AbortController()
  const { client } = new ProviderConnections(provider.answer, lookup).use(address, {}, signal)
  const read = async (url: string) => new Response((await client({ url })).body).text()
  const edge = 'http://edge.test/1'
  await read(address)
  for (const name of ['sound', 'hd']) await read(`${edge}/${name}.m3u8`)

  for (provider.token = 2; provider.token < 7; provider.token++) {
    await vi.advanceTimersByTimeAsync(5000)
    provider.requests = 0
    const segment = `${provider.first + 1}.ts?of=hd`
    if (provider.token === 2) expect(await read(`${edge}/${segment}`)).toBe(segment)
    provider.first++
    expect(await read(`${edge}/hd.m3u8`)).toContain(`\n${provider.first}.ts`)
    // Six requests are enough: the refused one, those for the playlists from the first on, and one for the new address.
    expect(provider.requests).toBeLessThanOrEqual(6)
  }
  await vi.advanceTimersByTimeAsync(5000)
  expect(await read(`${edge}/sound.m3u8`)).toContain('#EXTINF')
})

test('each part of a low-latency channel is the one that is asked for, also under a new token', async () => {
  let token = 1
  let count = 2
  const http: HttpClient = async ({ url }) => {
    const parts = Array.from({ length: count }, (_, i) => `#EXT-X-PART:DURATION=1,URI="${i + 1}.ts?${token}"`)
    const next = `#EXT-X-PRELOAD-HINT:TYPE=PART,URI="${count + 1}.ts?${token}"`
    const list = ['#EXTM3U', '#EXTINF:4,', '0.ts', ...parts, next].join('\n')
    const isRefused = url !== address && !url.endsWith(`?${token}`)
    return {
      status: isRefused ? 403 : 200,
      headers: {},
      url,
      body: new Response(url === address ? list : url).body!,
    }
  }
  const lookup = { resolveStreamHost: async (url: string) => ({ address: url, headers: {} }) }
  const { client } = new ProviderConnections(http, lookup).use(address, {}, new AbortController().signal)
  const read = async (url: string) => new Response((await client({ url })).body).text()
  const asked = [1, 2, 3].map((part) => `${origin}/${part}.ts?1`)
  await read(address)
  // The part that was only announced is now listed as one that is there.
  count = 3
  await read(address)
  for (const url of asked) expect(await read(url)).toBe(url)
  token = 2
  await vi.advanceTimersByTimeAsync(5000)
  for (const url of asked) expect(await read(url)).toBe(url.replace('?1', '?2'))
})

test('an address that is refused for other reasons is not asked for again and again', async () => {
  const provider = new TokenProvider()
  const lookup = { resolveStreamHost: async (url: string) => ({ address: url, headers: {} }) }
  const { client } = new ProviderConnections(provider.answer, lookup).use(address, {}, new AbortController().signal)
  await (await client({ url: address })).body.cancel()
  const refused = client({ url: 'http://edge.test/0/logo.ts' }).catch((error: Error) => error.message)
  await vi.advanceTimersByTimeAsync(5000)
  expect(await refused).toContain('HTTP 403')
  expect(provider.requests).toBeLessThan(10)
})

test.each([
  { from: 'outside', homeAddress: undefined, isRefused: true },
  { from: 'this home', homeAddress: '192.168.1.5', isRefused: false },
])('a list from $from names parts at home', async ({ homeAddress, isRefused }) => {
  const asked: [url: string, isPublic: boolean | undefined][] = []
  const http: HttpClient = async ({ url, isPublic }) => {
    asked.push([url, isPublic])
    const list =
      '#EXTM3U\n#EXT-X-KEY:METHOD=AES-128,URI="http://192.168.1.1/key"\n#EXTINF:4,\nhttp://192.168.1.1/part\n'
    return { status: 200, headers: {}, url, homeAddress, body: new Response(url === address ? list : 'part').body! }
  }
  const lookup = { resolveStreamHost: async (url: string) => ({ address: url, headers: {} }) }
  const { client } = new ProviderConnections(http, lookup).use(address, {}, new AbortController().signal)
  const urls = [
    address,
    'http://192.168.1.1/key',
    'http://192.168.1.1/part',
    'http://192.168.1.1/named-earlier',
    address,
  ]
  for (const url of urls) await (await client({ url })).body.cancel()
  expect(asked).toEqual(urls.map((url) => [url, url !== address && isRefused]))
})
