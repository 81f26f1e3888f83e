/*
 * Opens channels whose addresses aren't HTTP through a real media server, and checks that their
 * tracks are found. One sample provider and one media server serve all tests. Each test has the
 * provider's channel sent on under another scheme, and `open` then gives back the first event of a
 * session, which must name the tracks. ffmpeg and `ps` have to be installed.
 */
import { execFileSync, spawn } from 'node:child_process'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { startProvider, type SampleProvider } from '../../../tools/provider/provider.ts'
import type { MediaEvent } from '../../platform/contracts.ts'
import { httpTransport } from '../../platform/node/http_transport.ts'
import { serveRtsp } from './fixture_rtsp_server.ts'
import { MediaServer } from './media_server.ts'
import { ProviderConnections } from './provider_connections.ts'

let provider: SampleProvider
let media: MediaServer

beforeAll(async () => {
  provider = await startProvider()
  const lookup = { resolveStreamHost: async (address: string) => ({ address, headers: {} }) }
  const connections = new ProviderConnections(httpTransport, lookup)
  media = new MediaServer({ connections, locateFile: () => Promise.reject(new Error('not needed')) }, 'key')
  await media.listen()
})
afterAll(async () => {
  await media.close()
  await provider.close()
})

const channel = () => `${provider.address}/live/demo/demo/1.ts`

/** Opens a stream, and gives its first event. */
async function open(address: string): Promise<MediaEvent> {
  const stopping = new AbortController()
  const told = Promise.withResolvers<MediaEvent>()
  const request = { id: address, address, headers: {}, decodes: [], bufferSeconds: 4 }
  const left = media.open(request, told.resolve, stopping.signal)
  const event = await told.promise
  stopping.abort()
  // Waits until `media.open` has settled, so that a repeated attempt doesn't meet the one before
  // it at the same address.
  await left
  return event
}

/** A port that is free for UDP, and most likely for TCP, too. */
async function freePort() {
  const socket = createSocket('udp4').bind(0, '127.0.0.1')
  await once(socket, 'listening')
  const { port } = socket.address()
  socket.close()
  return port
}

/**
 * `toMatchObject` ignores further fields, but the array must hold exactly these two tracks in this
 * order.
 */
const tracks = { type: 'tracks', tracks: [{ mime: 'video/avc' }, { mime: 'audio/mp4a-latm' }] }

test.each([
  { scheme: 'udp', path: '', options: '-f mpegts' },
  { scheme: 'rtp', path: '', options: '-f rtp_mpegts' },
  { scheme: 'srt', path: '', options: '-f mpegts', listens: '?mode=listener' },
  { scheme: 'rtmp', path: '/live/one', options: '-listen 1 -f flv', listens: '' },
])('a channel with an address of $scheme is found and read', async ({ scheme, path, options, listens = '' }) => {
  const address = `${scheme}://127.0.0.1:${await freePort()}${path}`
  // Only the sender gets `listens`: over SRT it waits for a caller, while the media server opens
  // the plain address. For RTMP, `-listen 1` does the same.
  const sender = spawn('ffmpeg', ['-i', channel(), '-c', 'copy', ...options.split(' '), address + listens], {
    stdio: 'ignore',
  })
  onTestFinished(() => void sender.kill('SIGKILL'))
  // The first attempts may come before the sender is ready.
  await expect.poll(() => open(address)).toMatchObject(tracks)
})

test('a channel with an address of rtsp is found and read, and its login stands on no command line', async () => {
  let commandLines = ''
  await using server = await serveRtsp(async () => {
    commandLines = execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })
    return (await httpTransport({ url: channel() })).body
  })
  expect(await open(server.address.replace('//', "//ann:it's-hidden@"))).toMatchObject(tracks)
  // Shows that the list was taken while ffmpeg ran. Without this, the next check would pass on an
  // empty list.
  expect(commandLines).toContain('ffmpeg')
  // Looks only for what follows the apostrophe, since that stays the same if the quote is escaped.
  expect(commandLines).not.toContain('s-hidden')
})
