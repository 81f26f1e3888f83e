import { execFileSync } from 'node:child_process'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { resolvePlaybackUrl, type PlaybackSource } from '../features/playback/application/playback_source.ts'
import type { MediaEvent, MpvEvent, MpvOptions } from '../platform/contracts.ts'
import { serveForTest } from '../platform/node/fixture_server.ts'
import { httpTransport } from '../platform/node/http_transport.ts'
import { Device } from './device.ts'
import { ExternalPlayers } from './external_players.ts'
import { asTransportStream, probe } from './media/ffmpeg.ts'
import { MediaServer } from './media/media_server.ts'
import { ProviderConnections } from './media/provider_connections.ts'
import { isLibmpvMissing } from './mpv/fixture_players.ts'
import { MpvPlayers } from './mpv/mpv_players.ts'
import { spawnPlayer } from './mpv/spawn_player.ts'

let folder: string
/** A film on this machine. No address from a provider may lead to it. */
let film: string
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'qorvane-forbidden-'))
  film = join(folder, 'film.ts')
  execFileSync('ffmpeg', [...'-v error -f lavfi -i testsrc2=s=160x90:r=25 -t 2 -c:v libx264'.split(' '), film])
  // Stand-ins for other programs, which start and end without an error.
  for (const program of ['vlc', 'xdg-open']) await writeFile(join(folder, program), '#!/bin/sh\n', { mode: 0o755 })
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
})
afterAll(async () => {
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})

/** Addresses by which ffmpeg would open the film. */
const waysInFfmpeg = () => [
  film,
  `file:${film}`,
  `concat:${film}`,
  `subfile,,start,0,end,0,,:${film}`,
  `crypto:${film}`,
  `cache:${film}`,
]
/** Addresses by which libmpv, browsers or our own code would open the film, or something else of this machine. */
const forbidden = () => [
  ...waysInFfmpeg(),
  `file://${film}`,
  `FILE://localhost${film}`,
  `lavf://file:${film}`,
  `edl://${film}`,
  `mf://${film}`,
  `unix://${film}`,
  'av://lavfi:testsrc',
  'pipe:0',
  'fd://0',
  'javascript:alert(1)',
]

/**
 * Serves the film on the web, where everybody may open it. Other paths lead to the address in `to`, by a redirect or in
 * a playlist.
 */
async function serveFilm() {
  const bytes = await readFile(film)
  return serveForTest(({ url }, response) => {
    const { pathname, searchParams } = new URL(url!, 'http://host')
    const to = searchParams.get('to')!
    const playlist = `#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:2,\n${to}\n#EXT-X-ENDLIST\n`
    if (pathname === '/film.ts') response.end(bytes)
    else if (pathname === '/redirect') response.writeHead(302, { Location: to }).end()
    else if (pathname === '/playlist') response.end(playlist)
    // Our own check takes this for a film, but ffmpeg skips the tag and finds the playlist behind it.
    else if (pathname === '/disguised') response.end(`ID3\x04\0\0\0\0\0\0${playlist}`)
    else response.writeHead(404).end()
  })
}

const isPlaying = (event: MediaEvent | MpvEvent) =>
  event.type === 'tracks' || (event.type === 'changed' && event.property === 'track-list' && event.value !== '[]')

/** Starts libmpv. The returned function opens an address in it, and tells whether that plays. */
async function startLibmpv(run: (options: MpvOptions, tell: (event: MpvEvent) => void) => Promise<unknown>) {
  let hear: (event: MpvEvent) => void = () => {}
  await new Promise<void>((ready, fail) => {
    const options = { hasPicture: false, bufferBytes: 1e6, decodesInHardware: false }
    run(options, (event) => (event.type === 'ready' ? ready() : hear(event))).catch(fail)
  })
  return async (open: () => Promise<void>) => {
    const { promise, resolve } = Promise.withResolvers<boolean>()
    // Events before `opening` may still belong to the stream before.
    let isOpening = false
    hear = (event) => {
      isOpening ||= event.type === 'opening'
      if (isOpening && (event.type === 'failed' || isPlaying(event))) resolve(isPlaying(event))
    }
    await open()
    return promise
  }
}

test.skipIf(isLibmpvMissing())('nobody opens an address that leads to this machine', async () => {
  const { origin } = await serveFilm()
  const connections = new ProviderConnections(httpTransport, {
    resolveStreamHost: async (address) => ({ address, headers: {} }),
  })
  const services = { connections, locateFile: () => Promise.reject(new Error('no recording')) }
  const media = new MediaServer(services, 'key')
  await media.listen()
  const mpv = new MpvPlayers(services, media)
  onTestFinished(async () => {
    await mpv.close()
    await media.close()
  })
  const playsInLibmpv = await startLibmpv((options, tell) =>
    mpv.run('mpv', options, tell, new AbortController().signal),
  )

  /** Every part of the program that opens addresses. Each fails or returns false when it opens nothing. */
  const users: Record<string, (address: string) => unknown> = {
    'the list of channels': (streamUrl) =>
      resolvePlaybackUrl({ kind: 'movie', movie: { streamUrl } } as PlaybackSource),
    'another program': async (address) => {
      const stream = { address, headers: {}, title: '', startSeconds: 0, connectionLimit: 9 }
      return (await new ExternalPlayers(connections, services.locateFile, folder).launch('vlc', stream)) === 'started'
    },
    'the browser': (address) => new Device({} as never, () => {}).openInBrowser(address).then(() => true),
    // An address with a zero byte can't stand in a `Location` header.
    'a redirect': async (address) =>
      !address.includes('\0') &&
      (await httpTransport({ url: `${origin}/redirect?to=${encodeURIComponent(address)}` })).status === 200,
    'a recording': async (address) => {
      const stopping = new AbortController()
      const own = await new Promise<string>((resolve, reject) => {
        media
          .relayToRecorder(address, {}, { maxConnections: null }, (own) => resolve(own!), stopping.signal)
          .catch(reject)
      })
      const { ok } = await fetch(own)
      stopping.abort()
      return ok
    },
    'the default player': async (address) => {
      const stopping = new AbortController()
      const first = await new Promise<MediaEvent>((resolve, reject) => {
        const request = { id: address, address, headers: {}, decodes: [], bufferSeconds: 4 }
        media.open(request, resolve, stopping.signal).catch(reject)
      })
      stopping.abort()
      return isPlaying(first)
    },
    libmpv: (address) => playsInLibmpv(() => mpv.open('mpv', address, {})),
  }
  for (const [user, open] of Object.entries(users)) {
    const opened: string[] = []
    for (const address of [...forbidden(), `${origin}/film.ts?\0`, `${origin}/film.ts`]) {
      if (await Promise.try(open, address).catch(() => false)) opened.push(address)
    }
    expect(opened, user).toEqual([`${origin}/film.ts`])
  }
  for (const player of ['the default player', 'libmpv']) {
    expect(await users[player]!(`${origin}/disguised?to=${encodeURIComponent(`${origin}/film.ts`)}`), player).toBe(
      false,
    )
  }
})

test.skipIf(isLibmpvMissing())('ffmpeg and libmpv refuse them too, wherever they find them', async () => {
  const { origin } = await serveFilm()
  const { signal } = new AbortController()
  for (const address of waysInFfmpeg()) {
    await expect(asTransportStream(address, signal).next(), address).rejects.toThrow('ffmpeg')
    await expect(probe(address, signal), address).rejects.toThrow('ffmpeg')
  }
  const withOrders = `file:${film}\0option protocol_whitelist file\0#`
  await expect(asTransportStream(withOrders, signal).next()).rejects.toThrow('ffmpeg')

  const { starter, player, kill } = await spawnPlayer()
  onTestFinished(kill)
  const plays = await startLibmpv((options, tell) => starter.run(options, tell))
  const openPlaylist = (named: string) => player.open(`${origin}/playlist?to=${encodeURIComponent(named)}`)
  expect(await plays(() => openPlaylist('film.ts'))).toBe(true)
  expect(await plays(() => openPlaylist(`file:${film}`))).toBe(false)
})
