import { execFileSync } from 'node:child_process'
import { createServer, request, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { MediaEvent } from '../../platform/contracts.ts'
import { httpTransport } from '../../platform/node/http_transport.ts'
import { keyCookieName, ownHost } from '../loopback.ts'
import { MediaServer } from './media_server.ts'
import { ProviderConnections } from './provider_connections.ts'

const key = 'the-key-of-this-start'
const pagePort = 4321
let provider: Server
let providerAddress: string
let media: MediaServer
/** The command lines of the programs that we were running when a segment was last requested. */
let commandLines = ''

beforeAll(async () => {
  provider = createServer(({ url }, response) => {
    if (url === '/one.ts') commandLines = execFileSync('ps', ['-o', 'args', '--ppid', String(process.pid)]).toString()
    const variants = '#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1,CODECS="hvc1"\nlist.m3u8\n'
    response.end(url === '/variants.m3u8' ? variants : '#EXTM3U\n#EXTINF:4,\n#EXT-X-BYTERANGE:900@500\none.ts\n')
  })
  await new Promise<void>((done) => provider.listen(0, '127.0.0.1', () => done()))
  providerAddress = `http://127.0.0.1:${(provider.address() as AddressInfo).port}/list.m3u8`
  media = new MediaServer(
    {
      connections: new ProviderConnections(httpTransport, {
        resolveStreamHost: async (address) => ({ address, headers: {} }),
      }),
      locateFile: () => Promise.reject(new Error('not ours')),
    },
    key,
  )
  await media.listen()
  media.admitPage(pagePort)
})
afterAll(async () => {
  await media.close()
  provider.close()
})

/** Opens a stream. Gives its first event, and a function that leaves it. */
async function open(id: string, address = providerAddress) {
  const stopping = new AbortController()
  const told = Promise.withResolvers<MediaEvent>()
  const left = media.open({ id, address, headers: {}, decodes: [], bufferSeconds: 4 }, told.resolve, stopping.signal)
  const event = await told.promise
  return {
    event,
    leave() {
      stopping.abort()
      return left
    },
  }
}

async function ask(path: string, headers: Record<string, string>) {
  const port = await media.port()
  return new Promise<number>((resolve, reject) => {
    request({ host: '127.0.0.1', port, path, headers: { host: ownHost(key, port), ...headers } }, (response) =>
      resolve(response.resume().statusCode!),
    )
      .on('error', reject)
      .end()
  })
}

test('streams are for our own page alone', async () => {
  const { event, leave } = await open('one')
  expect(event).toMatchObject({ type: 'source', form: 'hls' })
  const cookie = `${keyCookieName(pagePort)}=${key}`
  const origin = `http://${ownHost(key, pagePort)}`
  for (const { who, path = '/one/playlist.m3u8', headers, status } of [
    { who: 'our page', headers: { cookie, origin }, status: 200 },
    { who: 'our page, for a stream that is not open', path: '/two/film', headers: { cookie, origin }, status: 403 },
    { who: 'somebody without the key', headers: { origin }, status: 403 },
    { who: 'another page', headers: { cookie, origin: 'http://127.0.0.1:9999' }, status: 403 },
    { who: 'a page that does not say who it is', headers: { cookie }, status: 403 },
    { who: 'a name that was pointed at us', headers: { cookie, origin, host: 'evil.example' }, status: 403 },
  ])
    expect(await ask(path, headers as unknown as Record<string, string>), who).toBe(status)
  await leave()
  expect(await ask('/one/playlist.m3u8', { cookie, origin })).toBe(403)
})

test('nobody on this machine learns from ffmpeg how to read a stream', async () => {
  const { event, leave } = await open('one', providerAddress.replace('list', 'variants'))
  expect(event).toMatchObject({ type: 'source', form: 'transportStream' })
  const cookie = `${keyCookieName(pagePort)}=${key}`
  const port = await media.port()
  const stream = ask('/one/stream', { cookie, origin: `http://${ownHost(key, pagePort)}` })
  const read = await vi.waitUntil(() => /ffprobe .* (http:\S+)/.exec(commandLines)?.[1])
  expect(read).not.toContain(`:${port}`)
  expect(await ask(read, { host: new URL(read).host })).toBe(407)
  await leave()
  await stream
})
