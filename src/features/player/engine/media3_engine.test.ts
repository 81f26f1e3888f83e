import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { createServer, get } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { EngineOptions } from './create_engine.ts'
import type { EngineError, EngineProfile, ErrorKind, PlaybackStats } from './player_engine.ts'
import type { WatchedEngine } from '../../../../tools/player/engines.ts'
import { openPlayerPage } from '../../../../tools/player/page.ts'
import type { FaultName } from '../../../../tools/provider/faults.ts'

declare const watchedEngine: (profile?: EngineProfile, options?: EngineOptions) => Promise<WatchedEngine>
declare const main: WatchedEngine
declare const bare: WatchedEngine

let program: Awaited<ReturnType<typeof openPlayerPage>>
let page: Page

beforeAll(async () => {
  program = await openPlayerPage()
  page = program.page
  await page.evaluate(async () => {
    const engine = await watchedEngine()
    engine.engine.showIn(document.body)
    Object.assign(globalThis, { main: engine })
  })
})
afterAll(() => program.close())
afterEach(() => program.provider.faults.clear())

const channel = (number: number, user = 'demo') => `${program.provider.address}/live/${user}/demo/${number}.ts`
const film = (file: string) => `${program.provider.address}/movie/demo/demo/${file}`

const open = (address: string, headers?: Record<string, string>) =>
  page.evaluate(async ([address, headers]) => main.open(address, headers), [address, headers] as const)

/** Pictures and sound that the engine has played of what is open. */
const played = () =>
  page.evaluate(() => {
    const video = document.querySelector('video') as HTMLVideoElement & { webkitAudioDecodedByteCount: number }
    const { playing, positionMs, selection } = main.engine
    const { totalVideoFrames: frames } = video.getVideoPlaybackQuality()
    return { playing, positionMs, selection, frames, sound: video.webkitAudioDecodedByteCount, width: video.videoWidth }
  })

const untilItPlays = () =>
  expect
    .poll(async () => {
      const { playing, frames, sound } = await played()
      return playing && frames > 10 && sound > 3000
    })
    .toBe(true)

const errors = () =>
  page.evaluate(() => main.events.filter(({ name }) => name === 'error').map(({ value }) => value as EngineError))

test('picture and sound of everything that providers send', async () => {
  for (const { what, address, codecs, width = 1280, through = 'Chromium' } of [
    { what: 'live', address: channel(1), codecs: ['h264', 'aac'] },
    { what: 'AC-3', address: channel(2), codecs: ['h264', 'ac3'], through: 'ffmpeg, Chromium' },
    { what: 'HEVC', address: channel(4), codecs: ['hevc', 'aac'], through: 'ffmpeg, Chromium' },
    { what: 'MPEG-2', address: channel(8), codecs: ['mpeg2', 'mp2'], width: 1024, through: 'ffmpeg, Chromium' },
    { what: 'FLV', address: channel(1).replace('.ts', '.flv'), codecs: ['h264', 'aac'] },
    { what: 'HLS', address: channel(1).replace('.ts', '.m3u8'), codecs: ['h264', 'aac'] },
    {
      what: 'HLS, AC-3',
      address: channel(2).replace('.ts', '.m3u8'),
      codecs: ['h264', 'ac3'],
      through: 'ffmpeg, Chromium',
    },
    { what: 'mp4', address: film('1.mp4'), codecs: ['h264', 'aac'] },
    { what: 'mkv', address: film('1.mkv'), codecs: ['h264', 'aac'] },
  ]) {
    await open(address)
    await untilItPlays()
    expect((await played()).width, what).toBe(width)
    const lastStats = () =>
      page.evaluate(() => main.events.findLast(({ name }) => name === 'stats')?.value as PlaybackStats | undefined)
    await expect.poll(async () => (await lastStats())?.renderedFrames).toBeGreaterThan(0)
    const { videoCodec, audioCodec, decoder } = (await lastStats())!
    expect([videoCodec, audioCodec, decoder], what).toEqual([...codecs, through])
    expect(await errors(), what).toEqual([])
  }
})

test("one connection with the channel's headers, also when the picture moves to another place", async () => {
  const { provider } = program
  provider.requests.length = 0
  provider.faults.set('redirected')
  await open(channel(3), { 'User-Agent': 'Kodi', Referer: 'http://tv.test/' })
  await untilItPlays()
  const before = await played()
  await page.evaluate(() => {
    const fullScreen = document.createElement('div')
    document.body.append(fullScreen)
    main.engine.showIn(fullScreen)
  })
  await expect.poll(async () => (await played()).frames).toBeGreaterThan(before.frames + 5)
  await expect.poll(async () => (await played()).positionMs).toBeGreaterThan(before.positionMs)
  expect(provider.requests.map(({ status, headers }) => [status, headers['user-agent'], headers.referer])).toEqual([
    [302, 'Kodi', 'http://tv.test/'],
    [200, 'Kodi', 'http://tv.test/'],
  ])
  expect(provider.openStreams).toBe(1)
})

test('another sound and subtitles go on where the picture is, over the same connection', async () => {
  program.provider.requests.length = 0
  await open(channel(6))
  await untilItPlays()
  const { positionMs } = await played()
  await page.evaluate(() => main.engine.setAudioTrack('audio:1'))
  await page.evaluate(() => main.engine.setSubtitleTrack('subtitle:0'))
  await untilItPlays()
  const now = await played()
  expect(now.selection).toEqual({ video: 'video:0', audio: 'audio:1', subtitle: 'subtitle:0' })
  expect(now.positionMs).toBeGreaterThan(positionMs)
  expect(program.provider.requests.length).toBe(1)
})

test('a film with another sound and subtitles plays from any place', async () => {
  await open(film('2.mkv'))
  await untilItPlays()
  await page.evaluate(() => main.engine.setAudioTrack('audio:1'))
  await page.evaluate(() => main.engine.setSubtitleTrack('subtitle:1'))
  await page.evaluate(() => main.engine.seek(31_300))
  await expect.poll(async () => (await played()).positionMs).toBeGreaterThan(31_300)
  await untilItPlays()
  expect((await played()).positionMs).toBeLessThan(36_000)
  // The twelfth shows from second 33 to 35 of the film.
  const subtitle = await page.evaluate(() => {
    const video = document.querySelector('video')!
    const [first] = [...video.textTracks].flatMap((track) => [...(track.cues ?? [])] as VTTCue[])
    return { text: first?.text, filmSeconds: first!.startTime + main.engine.positionMs / 1000 - video.currentTime }
  })
  expect(subtitle.text).toBe('الترجمة 12')
  expect(subtitle.filmSeconds).toBeCloseTo(33, 0)
})

test('what goes wrong at a provider has its own kind', async () => {
  const cases: { fault: FaultName; kind: ErrorKind | null; more?: Partial<EngineError> }[] = [
    { fault: 'refusedLogin', kind: 'authFailure', more: { httpStatus: 401 } },
    { fault: 'expired', kind: 'authFailure', more: { httpStatus: 403 } },
    { fault: 'notFound', kind: null, more: { gone: true, httpStatus: 404 } },
    { fault: 'unavailable', kind: 'connectionFailure', more: { httpStatus: 503 } },
  ]
  for (const { fault, kind, more } of cases) {
    for (const address of [channel(1, fault), channel(1, fault).replace('.ts', '.m3u8')]) {
      await open(address)
      await expect.poll(errors, { message: address }).toMatchObject([{ kind, ...more }])
    }
  }
  for (const { address, kind } of [
    { address: 'http://127.0.0.1:9/live.ts', kind: 'connectionFailure' },
    { address: `${program.provider.address}/guide.xml`, kind: 'refused' },
    { address: 'rtsp://127.0.0.1:9/live', kind: 'connectionFailure' },
    { address: 'file:///etc/hostname', kind: 'connectionFailure' },
  ]) {
    await open(address)
    await expect.poll(errors, { message: address }).toMatchObject([{ kind }])
  }
})

test('a stream that breaks off is played to its end first', async () => {
  program.provider.faults.set('droppedStream', { seconds: 0.5 })
  await open(channel(1))
  await expect.poll(errors).toMatchObject([{ kind: 'connectionFailure' }])
  expect((await played()).playing).toBe(false)
  expect((await played()).positionMs).toBeGreaterThan(3000)
})

test('a stream that ends before its first picture has lost its connection, whatever decodes it', async () => {
  const server = createServer((request, response) => {
    get(program.provider.address + request.url, (answer) => {
      answer.once('data', (start: Buffer) => {
        answer.destroy()
        response.write(start.subarray(0, 8000))
        response.end()
      })
    })
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  for (const number of [1, 8]) {
    await open(`http://127.0.0.1:${port}/live/demo/demo/${number}.ts`)
    await expect.poll(errors, { message: `channel ${number}` }).toMatchObject([{ kind: 'connectionFailure' }])
  }
  server.close()
})

test('a film whose connection once broke still comes to its end', async () => {
  program.provider.faults.set('brokenBody', { times: 1 })
  await open(film('1.mp4'))
  await untilItPlays()
  await page.evaluate(() => main.engine.seek(59_000))
  const ends = () =>
    page.evaluate(() => main.events.map(({ name }) => name).filter((name) => name === 'completed' || name === 'error'))
  await expect.poll(ends).toEqual(['completed'])
})

test('a film that is refused in the middle says why', async () => {
  program.provider.faults.set('stalledBody', { only: '/movie/' })
  await open(film('1.mp4'))
  await untilItPlays()
  program.provider.faults.clear('stalledBody')
  program.provider.faults.set('unauthorised', { only: '/movie/' })
  await page.evaluate(() => main.engine.seek(58_000))
  await expect.poll(errors).toMatchObject([{ kind: 'authFailure', httpStatus: 401 }])
})

test('two pictures side by side, and nothing left after twenty changes', async () => {
  program.provider.faults.set('lateEnd', { only: '/live/demo/', seconds: 0.15, status: 403 })
  await page.evaluate(
    async (address) => {
      const second = await watchedEngine()
      Object.assign(globalThis, { second })
      await second.open(address)
    },
    channel(5).replace('/demo/demo/', '/trial/demo/'),
  )
  for (let change = 0; change < 20; change++) {
    await open(channel(change % 5 === 4 ? 2 : 1 + (change % 2) * 2))
    await expect.poll(async () => (await played()).playing || (await errors())).toBe(true)
  }
  await page.evaluate(() => main.engine.dispose())
  await expect.poll(() => program.provider.openStreams).toBe(1)
  expect(await page.evaluate(() => (globalThis as unknown as { second: WatchedEngine }).second.engine.playing)).toBe(
    true,
  )
  await page.evaluate(() => (globalThis as unknown as { second: WatchedEngine }).second.engine.dispose())
  await expect.poll(() => program.provider.openStreams).toBe(0)
  await expect.poll(() => page.workers().length).toBe(0)
  expect(await page.locator('video').count()).toBe(0)
  const processes = execFileSync('ps', ['-o', 'ppid=,comm=', '-A'], { encoding: 'utf8' })
  expect(processes).not.toMatch(new RegExp(`^\\s*${process.pid} ffmpeg`, 'm'))
})

test('the bare player of debug builds plays a film with its headers, and tells what it cannot play', async () => {
  program.provider.requests.length = 0
  await page.evaluate(async (address) => {
    const bare = await watchedEngine('fullScreen', { backend: 'platformPlayer' })
    Object.assign(globalThis, { bare })
    await bare.open(address, { Referer: 'http://tv.test/' })
    await bare.engine.seek(bare.engine.durationMs - 1000)
  }, film('1.mp4'))
  const told = (name: string) => page.evaluate((name) => bare.events.some((event) => event.name === name), name)
  await expect.poll(() => told('completed')).toBe(true)
  expect(await told('stats')).toBe(true)
  expect(new Set(program.provider.requests.map(({ headers }) => headers.referer))).toEqual(new Set(['http://tv.test/']))
  await expect(page.evaluate((address) => bare.open(address), channel(1))).rejects.toThrow('source')
  expect(await told('error')).toBe(true)
  await page.evaluate(() => bare.engine.dispose())
})
