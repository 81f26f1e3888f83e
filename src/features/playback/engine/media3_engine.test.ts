/*
 * Plays generated and provided streams through a real engine in a browser page, and checks what
 * the engine reports as well as what the page shows. The tests run in Node: they prepare media
 * with ffmpeg, serve it from local servers or a test provider, and reach the page through
 * `page.evaluate`. The engine `main` is created once and shared, so tests open one stream after
 * another on it, in the order in which they stand here. The exact lists of errors and ends that
 * they expect hold only if each `open` starts with a fresh list of events. The test that disposes
 * of `main` therefore has to come after those that use it.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { createServer, get } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import { prepareTests } from '../../../host/prepare_tests.ts'
import { serveForTest } from '../../../platform/node/fixture_server.ts'
import type { EngineOptions } from './create_engine.ts'
import type { StreamFailureKind } from '../../../core/errors/failure_table.ts'
import type { StreamFailure } from '../../../core/errors/stream_failure.ts'
import type { EngineProfile, PlaybackStats } from '../player_engine.ts'
import type { WatchedEngine } from '../../../../tools/player/engines.ts'
import { openPlayerPage } from '../../../../tools/player/page.ts'
import type { FaultName } from '../../../../tools/provider/faults.ts'

/**
 * These declarations describe globals of the browser page, not of Node. They may be used only
 * inside functions that `page.evaluate` runs there. `main`, `recorded` and `bare` exist once a
 * call has put them on the page's `globalThis`.
 */
declare const watchedEngine: (profile?: EngineProfile, options?: EngineOptions) => Promise<WatchedEngine>
declare const main: WatchedEngine
declare const recorded: {
  /** Pieces of raw sound that the browser got, and the time from which each was to play. */
  heard: { at: number; frames: number[] }[]
  /** The times in the film at which the picture was white. */
  white: number[]
}
declare const bare: WatchedEngine

let program: Awaited<ReturnType<typeof openPlayerPage>>
let page: Page
/** Errors that no code has caught, which fail the test. */
const uncaught: Error[] = []

// The page and its engine have to outlive a single test, since the engine keeps workers and
// settings between streams, and some tests look at exactly that.
prepareTests(async () => {
  program = await openPlayerPage()
  page = program.page
  page.on('pageerror', (error) => uncaught.push(error))
  // This message of the page is no exception, so it would pass unnoticed. Turning it into an error
  // makes the current test fail in `afterEach`.
  page.on('console', (line) => line.text().includes('no longer mended') && uncaught.push(new Error(line.text())))
  await page.evaluate(async () => {
    const engine = await watchedEngine()
    engine.engine.showIn(document.body)
    // An engine can't be sent from the page to Node, so it stays there as a global, and later
    // calls of `evaluate` find it by its name.
    Object.assign(globalThis, { main: engine })
  })
  return () => program.close()
})
// Faults are cleared first, so that they can't reach the next test even if this hook throws.
// `splice(0)` empties the list while it hands over the errors: one error fails one test and not
// all that follow.
afterEach(() => {
  program.provider.faults.clear()
  if (uncaught.length > 0) throw uncaught.splice(0)[0]
})

/**
 * Some tests pass the name of a fault as `user`. The fault is then part of the address, and
 * `faults.set` isn't needed for it.
 */
const channel = (number: number, user = 'demo') => `${program.provider.address}/live/${user}/demo/${number}.ts`
const film = (file: string) => `${program.provider.address}/movie/demo/demo/${file}`

/**
 * `evaluate` passes a single argument to the page, hence the array that is taken apart again on
 * the other side.
 */
const open = (address: string, headers?: Record<string, string>) =>
  page.evaluate(async ([address, headers]) => main.open(address, headers), [address, headers] as const)

/** How much picture and sound of the open stream the engine has played. */
const played = () =>
  page.evaluate(() => {
    // Chromium counts the decoded bytes of sound in this property. It belongs to no standard, so
    // the DOM types lack it and the cast adds it.
    const video = document.querySelector('video') as HTMLVideoElement & { webkitAudioDecodedByteCount: number }
    const { playing, positionMs, selection } = main.engine
    const { totalVideoFrames: frames } = video.getVideoPlaybackQuality()
    return { playing, positionMs, selection, frames, sound: video.webkitAudioDecodedByteCount, width: video.videoWidth }
  })

/**
 * Waits for picture and sound together: `playing` alone could be true before anything is decoded.
 * A stream without readable sound never fulfils this, so a test of such a stream has to poll the
 * frames instead.
 */
const untilItPlays = () =>
  expect
    .poll(async () => {
      const { playing, frames, sound } = await played()
      return playing && frames > 10 && sound > 3000
    })
    .toBe(true)

/** Serves these files, each of them slowly and in small pieces. */
async function serve(files: Readonly<Record<string, Buffer | string>>) {
  // Hands out 20,000 bytes, then rests for 50 ms, which makes at most 400 kB per second. A file of
  // 50,000 bytes comes as pieces of 20,000, 20,000 and 10,000 bytes.
  async function* slowly(file: Buffer) {
    for (let at = 0; at < file.length; at += 20_000) {
      yield file.subarray(at, at + 20_000)
      await wait(50)
    }
  }
  // The path without its leading slash is the key in `files`. Range headers are ignored: an answer
  // begins with the first byte of the file, whatever was asked for. The test of a film that comes
  // from its beginning alone depends on this.
  const server = createServer(({ url = '' }, response) => {
    Readable.from(slowly(Buffer.from(files[url.slice(1)]!))).pipe(response)
  }).listen(0, '127.0.0.1')
  // Port 0 lets the system choose a free port, which `server.address()` can tell only after the
  // server listens.
  await once(server, 'listening')
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close: () => server.close(),
  }
}

const errors = () =>
  page.evaluate(() => main.events.filter(({ name }) => name === 'error').map(({ value }) => value as StreamFailure))

/**
 * Keeps the order and the number of these events. Comparing with `['completed']` thus also proves
 * that no error came before the end.
 */
const ends = () =>
  page.evaluate(() => main.events.map(({ name }) => name).filter((name) => name === 'completed' || name === 'error'))

test('picture and sound of everything that providers send', async () => {
  // A case states only what differs from the usual: a picture 1280 wide that Chromium decodes
  // alone. `through` is the text expected as `decoder` in the statistics, so a stream that takes a
  // needless way through ffmpeg fails here, too.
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
    // Statistics come repeatedly, and the first ones may have no rendered frames yet. On null or
    // undefined the matcher fails and `poll` tries again, so the codecs below are read from a
    // stream that already shows pictures.
    await expect.poll(async () => (await lastStats())?.renderedFrames).toBeGreaterThan(0)
    const { videoCodec, audioCodec, decoder } = (await lastStats())!
    expect([videoCodec, audioCodec, decoder], what).toEqual([...codecs, through])
    expect(await errors(), what).toEqual([])
  }
})

test('a stream plays though it begins with something else, or each packet comes with a time', async () => {
  for (const fault of ['rubbishFirst', 'timedPackets'] as const) {
    // Channel 1 is decoded by Chromium alone and channel 2, with its AC-3 sound, also by ffmpeg,
    // so both ways have to cope with each fault.
    for (const number of [1, 2]) {
      await open(channel(number, fault))
      await untilItPlays()
    }
  }
})

test('lost packets are a short still, also while the pictures become larger and time steps back', async () => {
  // Makes six seconds of picture and sound at 25 frames per second with a key frame each second.
  // `fromSeconds` shifts the times written into the stream, which lets two parts be joined as if
  // they were one broadcast.
  const encode = (size: string, fromSeconds: number) => {
    const source = `-v error -f lavfi -i testsrc2=s=${size}:r=25 -f lavfi -i sine -t 6 -c:v libx264 -preset ultrafast`
    const form = `-bf 2 -g 25 -c:a aac -muxdelay 0 -output_ts_offset ${fromSeconds} -f mpegts -`
    return execFileSync('ffmpeg', `${source} ${form}`.split(' '), { maxBuffer: Infinity })
  }
  // The first part runs from second 10 to about 16. The second begins at 15.92, so time steps back
  // by 0.08 s, which is two frames, at the very place where the picture grows from 512 to 640
  // pixels.
  const whole = Buffer.concat([encode('512x288', 10), encode('640x360', 15.92)])
  const count = whole.length / 188
  // A transport stream consists of packets of 188 bytes. Cutting at multiples of that loses whole
  // packets, as a bad network does, and keeps the others aligned.
  const packets = Array.from({ length: count }, (_, i) => whole.subarray(i * 188, (i + 1) * 188))
  // Drops each 97th packet between 20 and 60 percent of the stream. Of 1000 packets, number 291
  // goes, since 0.291 is 0.109 away from 0.4, while number 97 stays, being 0.303 away. The
  // beginning is left whole so that playback can start.
  const received = packets.filter((_, i) => i % 97 > 0 || Math.abs(i / count - 0.4) > 0.2)
  const { address, close } = await serve({ 'live.ts': Buffer.concat(received) })
  await open(`${address}/live.ts`)
  await untilItPlays()
  // At four times the speed, the twelve seconds pass in about three, which keeps the wait for the
  // end short.
  await page.evaluate(() => (document.querySelector('video')!.playbackRate = 4))
  // Hides the outer `ends` on purpose of detail: whole events are returned here, so a failed
  // expectation also shows the value of an error.
  const ends = () => page.evaluate(() => main.events.filter(({ name }) => name === 'completed' || name === 'error'))
  await expect.poll(ends).toMatchObject([{ name: 'completed' }])
  const { frames, width } = await played()
  expect(width).toBe(640)
  expect(frames).toBeGreaterThan(75)
  close()
})

test("one connection with the channel's headers, also when the picture moves to another place", async () => {
  const { provider } = program
  // The list is emptied in place because the provider goes on adding to the same array. What it
  // holds at the end then belongs to this test.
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
  // The redirect accounts for the first request and the stream for the second. A third entry would
  // mean that moving the picture had connected again, and a missing header that it got lost on the
  // way through the redirect.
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
  // One request since the list was emptied: both changes of track were served from the connection
  // that was already open.
  expect(program.provider.requests.length).toBe(1)
})

test('subtitles of teletext are texts, which go when they should, and those of an HLS list then stay off', async () => {
  await open(channel(6))
  await untilItPlays()
  await page.evaluate(() => main.engine.setSubtitleTrack('subtitle:1'))
  const texts = () =>
    page.evaluate(() =>
      [...document.querySelector('video')!.textTracks]
        .flatMap((track) => [...(track.cues ?? [])] as VTTCue[])
        .map(({ text, startTime, endTime }) => `${text}, ${Math.round(endTime - startTime)} s`),
    )
  // The length of a cue is part of the text, as in "Untertitel 7, 1 s". A cue that was never given
  // its proper end would have another length and not match.
  await expect.poll(texts).toContainEqual(expect.stringMatching(/^Untertitel \d+, 1 s$/))
  await untilItPlays()
  expect(await errors()).toEqual([])

  const subtitles = '#EXT-X-MEDIA:TYPE=SUBTITLES,GROUP-ID="s",NAME="English",DEFAULT=YES,URI="texts.m3u8"'
  const variant = `#EXT-X-STREAM-INF:BANDWIDTH=1,SUBTITLES="s"\n${channel(1).replace('.ts', '.m3u8')}`
  const { address, close } = await serve({
    'main.m3u8': `#EXTM3U\n${subtitles}\n${variant}\n`,
    'texts.m3u8': '#EXTM3U\n#EXT-X-TARGETDURATION:9\n#EXTINF:9,\ntexts.vtt\n#EXT-X-ENDLIST\n',
    'texts.vtt': 'WEBVTT\n',
  })
  await page.evaluate(async (address) => {
    await main.open(address)
    // The list of tracks may come after `open` has returned, so the subtitles are switched off at
    // the first change that offers some. `stop` comes before the switch, because the switch may
    // itself cause a change and would run this again.
    const stop = main.engine.trackChanges.listen(({ subtitle }) => {
      if (subtitle.length === 0) return
      stop()
      // `reportError` turns a refused switch into an uncaught error of the page. It then reaches
      // `uncaught` and fails the test, where a plain rejection inside this listener would have no
      // one waiting for it.
      main.engine.setSubtitleTrack('no').catch(reportError)
    })
  }, `${address}/main.m3u8`)
  await untilItPlays()
  expect((await played()).selection.subtitle).toBe(null)
  close()
})

test('a channel whose pictures always lean on earlier ones plays from its middle on', async () => {
  const source = '-v error -f lavfi -i testsrc2=s=320x180:r=25 -f lavfi -i sine -t 12 -c:v libx264 -bf 2 -g 25'
  const form = '-sc_threshold 0 -x264-params open-gop=1 -c:a aac -f mpegts -'
  const stream = execFileSync('ffmpeg', `${source} ${form}`.split(' '), { maxBuffer: Infinity })
  // The first three packets carry the tables that tell which packet ids hold picture and sound.
  // They go in front of the cut stream, so that a reader knows its tracks from the start.
  const tables = stream.subarray(0, 3 * 188)
  // The two bytes after the sync byte hold flags and the packet id. 0x4000 means that a new unit
  // starts in a packet with id 0, which is the table of programs. Cutting there, past the first
  // quarter, leaves out the beginning with its independent picture. With open GOPs, later groups
  // may refer to pictures before them.
  const isMiddle = (at: number) => at > stream.length / 4 && stream.readUInt16BE(at + 1) === 0x4000
  const middle = Array.from({ length: stream.length / 188 }, (_, i) => i * 188).find(isMiddle)
  const { address, close } = await serve({ 'live.ts': Buffer.concat([tables, stream.subarray(middle)]) })
  await open(`${address}/live.ts`)
  await untilItPlays()
  expect(await errors()).toEqual([])
  close()
})

test('a sound that nobody can read costs itself, and not the picture', async () => {
  const source = '-v error -f lavfi -i testsrc2=s=160x90:r=25 -f lavfi -i sine -t 20 -c:v libx264 -preset ultrafast'
  const stream = execFileSync('ffmpeg', `${source} -g 25 -c:a ac3 -f mpegts -`.split(' '), { maxBuffer: Infinity })
  for (let at = 0; at < stream.length; at += 188) {
    // The lower 13 bits are the packet id. ffmpeg numbers the streams from 0x100, so 0x101 is the
    // second one, here the sound.
    const isSound = (stream.readUInt16BE(at + 1) & 0x1fff) === 0x101
    // The first 60 bytes of each packet stay, and with them the transport header. The sound is
    // therefore still found and announced as a track, but its frames can't be decoded.
    if (isSound) stream.fill('noise', at + 60, at + 188)
  }
  const { address, close } = await serve({ 'live.ts': stream })
  await open(`${address}/live.ts`)
  // `untilItPlays` would wait in vain here, because it asks for decoded sound.
  await expect.poll(async () => (await played()).frames).toBeGreaterThan(10)
  expect(await errors()).toMatchObject([{ kind: 'soundLeftOut' }])
  close()
})

test('a channel keeps its sound if the system ends ffmpeg, and fails only if that happens again', async () => {
  const processes = () => execFileSync('ps', ['-o', 'ppid=,pid=,comm=', '-A'], { encoding: 'utf8' })
  // Looks for an ffmpeg whose parent is this Node process, so others on the machine don't count.
  // Without a match the result is NaN, and `NaN > 0` is false, which keeps the poll below waiting
  // until a new process is there.
  const findFfmpeg = () => Number(new RegExp(`^\\s*${process.pid}\\s+(\\d+) ffmpeg$`, 'm').exec(processes())?.[1])
  await open(channel(2))
  await untilItPlays()
  const first = findFfmpeg()
  process.kill(first, 'SIGKILL')
  await expect.poll(() => findFfmpeg() > 0 && findFfmpeg() !== first).toBe(true)
  await untilItPlays()
  expect(await errors()).toEqual([])
  process.kill(findFfmpeg(), 'SIGKILL')
  // The first loss was hidden from the user, as the empty list above shows. After the second, the
  // engine gives up, but marks the failure as one that may pass.
  await expect.poll(errors, { timeout: 15_000 }).toMatchObject([{ kind: 'decode', mayPass: true }])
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
  // The twelfth subtitle shows from second 33 to 35 of the film.
  const subtitle = await page.evaluate(() => {
    const video = document.querySelector('video')!
    const [first] = [...video.textTracks].flatMap((track) => [...(track.cues ?? [])] as VTTCue[])
    // Cues are timed on the clock of the video element, which may differ from that of the film.
    // The distance between the two is `positionMs / 1000 - currentTime`: at position 31.5 s and a
    // current time of 1.5 s it is 30 s, and a cue at 3 s belongs to second 33.
    return { text: first?.text, filmSeconds: first!.startTime + main.engine.positionMs / 1000 - video.currentTime }
  })
  expect(subtitle.text).toBe('الترجمة 12')
  expect(subtitle.filmSeconds).toBeCloseTo(33, 0)
})

test('a subtitle that shows when the user jumps is gone at the new place', async () => {
  await open(film('2.mkv'))
  await untilItPlays()
  await page.evaluate(() => main.engine.setSubtitleTrack('subtitle:1'))
  const browser = await page.context().newCDPSession(page)
  /** What Chromium draws over the picture. It may differ from the track's active cues. */
  const drawn = async () => {
    // `pierce` includes shadow roots, where Chromium puts the subtitles it draws. Ordinary queries
    // of the page don't reach them.
    const { root } = await browser.send('DOM.getDocument', { depth: -1, pierce: true })
    return JSON.stringify(root).match(/الترجمة \d+/g)
  }
  await expect.poll(drawn, { timeout: 15_000 }).toEqual([expect.any(String)])
  await page.evaluate(() => main.engine.seek(32_500))
  await expect.poll(drawn, { timeout: 15_000 }).toContain('الترجمة 12')
  // The poll before this waits for the new subtitle and would accept an old one next to it. This
  // check doesn't wait, so an old subtitle that is still drawn at that moment fails the test.
  expect(await drawn()).toEqual(['الترجمة 12'])
})

test('a film changes its sound on a hidden page, too, where only picture-in-picture shows it', async () => {
  await open(film('2.mkv'))
  await untilItPlays()
  await page.evaluate(async () => {
    const { requestAnimationFrame } = globalThis
    // Browsers stop animation frames on hidden pages. A function that never calls back imitates
    // that: if the change of sound waited for a frame, `playsAgain` would never resolve and the
    // test would run out of time.
    Object.assign(globalThis, { requestAnimationFrame: () => 0 })
    // Listens before the track is changed, or else a quick return to playing could be missed.
    const playsAgain = new Promise<void>((resolve) => {
      main.onEvent = ({ name, value }) => name === 'playing' && value === true && resolve()
    })
    await main.engine.setAudioTrack('audio:1')
    await playsAgain
    Object.assign(globalThis, { requestAnimationFrame })
  })
})

test('MP2 sound comes with its picture, also after half a second of it was lost', async () => {
  // Picture and sound carry the same mark: a white flash and a beep in the first 0.08 s of each
  // second. The 0.01 keeps rounding from moving the flash: frames at 0 and 0.04 give 0.01 and 0.05
  // and are white, the one at 0.08 gives 0.09 and is black.
  const stream = execFileSync(
    'ffmpeg',
    [
      ...'-v error -f lavfi -i'.split(' '),
      "color=black:s=160x90:r=25,drawbox=color=white:t=fill:enable='lt(mod(t+0.01,1),0.08)'",
      ...'-f lavfi -i'.split(' '),
      "aevalsrc='sin(6000*t)*lt(mod(t,1),0.08)':s=48000",
      ...'-t 6 -c:v libx264 -preset ultrafast -bf 2 -g 25 -c:a mp2 -ac 2 -f mpegts -'.split(' '),
    ],
    { maxBuffer: Infinity },
  )
  const packets = Array.from({ length: stream.length / 188 }, (_, i) => stream.subarray(i * 188, (i + 1) * 188))
  const isLost = (packet: Buffer, at: number) =>
    (packet.readUInt16BE(1) & 0x1fff) === 0x101 && at > packets.length * 0.2 && at < packets.length * 0.26
  const received = Buffer.concat(packets.filter((packet, at) => !isLost(packet, at)))
  const playlist = '#EXTM3U\n#EXT-X-TARGETDURATION:6\n#EXTINF:6,\nlive.ts\n#EXT-X-ENDLIST\n'
  const { address, close } = await serve({ 'live.ts': received, 'list.m3u8': playlist })
  await page.evaluate(() => {
    const heard: typeof recorded.heard = []
    const white: number[] = []
    Object.assign(globalThis, { recorded: { heard, white } })
    const append = SourceBuffer.prototype.appendBuffer
    SourceBuffer.prototype.appendBuffer = function (data) {
      // In this test, a buffer in sequence mode is taken for one that gets raw sound. Such sound
      // has no times of its own, so `timestampOffset` decides where it plays, and it has to be
      // noted along with the bytes.
      const isRaw = this.mode === 'sequence'
      if (isRaw) heard.push({ at: this.timestampOffset, frames: [...new Uint8Array(data as ArrayBuffer)] })
      append.call(this, data)
    }
    const video = document.querySelector('video')!
    const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!
    // Each frame is drawn onto a single pixel, whose red value tells white from black. A callback
    // for video frames runs once, so `look` asks for the next one itself until it has seen three
    // white frames.
    const look: VideoFrameRequestCallback = (_, { mediaTime }) => {
      canvas.drawImage(video, 0, 0, 1, 1)
      if (canvas.getImageData(0, 0, 1, 1).data[0]! > 128) white.push(mediaTime)
      if (white.length < 3) video.requestVideoFrameCallback(look)
    }
    video.requestVideoFrameCallback(look)
  })
  for (const { file, lastSecond } of [
    { file: 'list.m3u8', lastSecond: 0 },
    { file: 'live.ts', lastSecond: 5 },
  ]) {
    // Empties the array instead of replacing it, because the changed `appendBuffer` holds on to
    // this very array.
    await page.evaluate(() => void (recorded.heard.length = 0))
    await open(`${address}/${file}`)
    // Waits for a flash and for sound that starts at `second` or later. Without any sound the time
    // counts as -1, which is too early even for second 0.
    const isThere = (second: number) => recorded.white.length > 0 && (recorded.heard.at(-1)?.at ?? -1) >= second
    await expect.poll(() => page.evaluate(isThere, lastSecond)).toBe(true)
    const { heard, white } = await page.evaluate(() => recorded)
    const decoded = execFileSync('ffmpeg', '-v error -f mp3 -i - -f f32le -ac 1 -ar 48000 -'.split(' '), {
      input: Buffer.concat(heard.map(({ frames }) => Buffer.from(frames))),
      maxBuffer: Infinity,
    })
    // A `Float32Array` needs an offset divisible by four, which a Node buffer needn't have within
    // its memory. `slice` copies the bytes to a new buffer that starts at 0.
    const samples = new Float32Array(decoded.buffer.slice(decoded.byteOffset, decoded.byteOffset + decoded.length))
    const start = heard[0]!.at
    // Only the place within a second matters, since the marks repeat. Flashes at 2.00 and 2.04
    // give 0 and 0.04, and the smaller is where the flash begins.
    const flash = Math.min(...white.map((seconds) => seconds % 1))
    for (const second of [0, lastSecond]) {
      // Finds the first loud sample after `second` and turns its index into a time. With sound
      // from 0.5 s on, the search for second 5 begins after sample 216,000. Checking a late second
      // as well shows whether the lost sound left a gap of the right length: if the rest had moved
      // up, this beep would come too early.
      const beep = samples.findIndex((sample, i) => i > (second - start) * 48_000 && sample > 0.2) / 48_000 + start
      // 0.04 s is the length of one frame at 25 frames per second.
      expect(Math.abs((beep % 1) - flash), `${file}, second ${second}`).toBeLessThan(0.04)
    }
  }
  close()
})

test('HLS that the browser can’t play: encrypted AC-3 is heard, films seek and have a length, breaks are passed', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'qorvane-hls-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const make = (encoding: string) => {
    const sources = '-v error -f lavfi -i testsrc2=s=160x90:r=25 -f lavfi -i sine -t 12 -g 50 -hls_list_size 0'
    execFileSync('ffmpeg', `${sources} ${encoding}`.split(' '), { cwd: folder })
  }
  // AES-128 needs a key of 16 bytes, and this text has exactly that many.
  await writeFile(join(folder, 'key'), 'sixteen letters.')
  // ffmpeg takes the first line as the address to write into the list and the second as the file
  // to read the key from. Both are the same name, since the server offers the folder in which
  // ffmpeg works.
  await writeFile(join(folder, 'keys'), 'key\nkey\n')
  make('-c:v libx264 -preset ultrafast -c:a ac3 plain.m3u8')
  make('-c:v libx264 -preset ultrafast -c:a ac3 -hls_key_info_file keys encrypted.m3u8')
  make(
    '-c:v libx265 -preset ultrafast -x265-params log-level=error -tag:v hvc1 -c:a aac -hls_segment_type fmp4 hevc.m3u8',
  )
  const codecs = 'CODECS="hvc1.1.6.L30.90,mp4a.40.2"'
  await writeFile(join(folder, 'master.m3u8'), `#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1,${codecs}\nhevc.m3u8\n`)
  // Films whose sound has an HLS list of its own, which doesn't name the codec. In `ownMp4`, the host can't see the
  // codec in the segments either. In `ownPicture`, only the picture has to go through ffmpeg.
  make('-map 1 -c:a ac3 ac3.m3u8')
  // The initial segment gets its own name. By default it would be `init.mp4`, as for the HEVC film
  // in the same folder, and would overwrite that one.
  make('-map 1 -c:a ac3 -hls_segment_type fmp4 -hls_fmp4_init_filename ac3.mp4 ac3InMp4.m3u8')
  make('-map 1 -c:a aac aac.m3u8')
  make('-map 0 -c:v libx264 -preset ultrafast even.m3u8')
  make(
    '-map 0 -vf scale=160:96,interlace=lowpass=0 -c:v libx264 -preset ultrafast -x264-params interlaced=1:cqm=jvt woven.m3u8',
  )
  for (const [name, picture, sound] of [
    ['ownSound', 'even', 'ac3'],
    ['ownMp4', 'even', 'ac3InMp4'],
    ['ownPicture', 'woven', 'aac'],
  ]) {
    const rendition = `#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="a",NAME="a",DEFAULT=YES,URI="${sound}.m3u8"`
    const variant = `#EXT-X-STREAM-INF:BANDWIDTH=900000,AUDIO="a"\n${picture}.m3u8`
    await writeFile(join(folder, `${name}.m3u8`), `#EXTM3U\n${rendition}\n${variant}\n`)
  }
  const plain = await readFile(join(folder, 'plain.m3u8'), 'utf8')
  const [segments] = /#EXTINF[^]*ts\n/.exec(plain)!
  // Plays the same segments twice with a break between them. The times start anew after the break,
  // yet the film has to count as 24 s long.
  await writeFile(join(folder, 'looped.m3u8'), plain.replace(segments, `${segments}#EXT-X-DISCONTINUITY\n${segments}`))
  // The folder is read after the last list has been written, since a file that came later would
  // not be served.
  const names = await readdir(folder)
  const files = await Promise.all(names.map(async (name) => [name, await readFile(join(folder, name))] as const))
  const { address, close } = await serve(Object.fromEntries(files))
  for (const { file, seconds = 12, to = 7 } of [
    { file: 'encrypted' },
    { file: 'hevc' },
    { file: 'master' },
    { file: 'ownSound' },
    { file: 'ownMp4' },
    { file: 'ownPicture' },
    { file: 'looped', seconds: 24, to: 11.5 },
  ]) {
    await open(`${address}/${file}.m3u8`)
    await untilItPlays()
    await page.evaluate((to) => main.engine.seek(to), to * 1000)
    // For `looped`, the jump goes to 11.5 s and the position has to pass 12.2 s. The break is at
    // 12 s, so reaching this proves that playback went across it.
    await expect.poll(async () => (await played()).positionMs, { message: file }).toBeGreaterThan(to * 1000 + 700)
    expect(await page.evaluate(() => main.engine.durationMs / 1000)).toBeCloseTo(seconds, 0)
    expect(await errors()).toEqual([])
  }
  close()
})

test('a film that comes from its beginning alone plays, and offers only jumps within what is here', async () => {
  const options = '-v error -f lavfi -i testsrc2=s=160x90:r=25 -f lavfi -i sine -t 60 -c:v libx264 -preset ultrafast'
  const folder = await mkdtemp(join(tmpdir(), 'qorvane-film-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  execFileSync('ffmpeg', `${options} -c:a aac film.mkv`.split(' '), { cwd: folder })
  const { address, close } = await serve({ 'film.mkv': await readFile(join(folder, 'film.mkv')) })
  await open(`${address}/film.mkv`)
  await untilItPlays()
  const canSeekTo = (seconds: number) => page.evaluate((ms) => main.engine.canSeekTo(ms), seconds * 1000)
  // The server sends the 60 seconds slowly and from the beginning only, so second 0.5 is here
  // already and second 55 is not.
  expect([await canSeekTo(0.5), await canSeekTo(55)]).toEqual([true, false])
  expect(await page.evaluate(() => main.engine.seek(55_000).catch(() => 'refused'))).toBe('refused')
  const { positionMs } = await played()
  // The refused jump must leave the picture as it was: it still has to advance by half a second.
  await expect.poll(async () => (await played()).positionMs).toBeGreaterThan(positionMs + 500)
  close()
})

test('a jump to behind a key frame, ten seconds before the next one, leads to that one', async () => {
  const source = '-v error -f lavfi -i testsrc2=s=160x90:r=25 -f lavfi -i sine -t 50 -c:v libx264 -preset ultrafast'
  // 250 frames are ten seconds, and without scene detection there are no further key frames. They
  // lie at 0, 10, 20, 30 and 40 s.
  const form = '-g 250 -sc_threshold 0 -c:a ac3 -f mpegts -'
  const film = execFileSync('ffmpeg', `${source} ${form}`.split(' '), { maxBuffer: Infinity })
  const { origin } = await serveForTest(({ headers }, response) => {
    // Takes the first number of a header such as `bytes=5000-`, here 5000, and 0 without a header.
    // Unlike `serve`, this server can answer from any place, which a jump needs.
    const from = Number(/\d+/.exec(headers.range ?? '')?.[0] ?? 0)
    response.writeHead(206, { 'Content-Range': `bytes ${from}-${film.length - 1}/${film.length}` })
    response.end(film.subarray(from))
  })
  await open(`${origin}/film.ts`)
  await untilItPlays()
  await page.evaluate(() => main.engine.seek(20_900))
  await untilItPlays()
  const { positionMs } = await played()
  // The jump went to 20.9 s, shortly behind the key frame at 20 s. A position near 30 s shows that
  // playback went on from the next key frame. The upper limit leaves time for `untilItPlays`.
  expect(positionMs).toBeGreaterThan(29_500)
  expect(positionMs).toBeLessThan(33_000)
})

test('what goes wrong at a provider has its own kind', async () => {
  const cases: { fault: FaultName; kind: StreamFailureKind; httpStatus: number }[] = [
    { fault: 'refusedLogin', kind: 'account', httpStatus: 401 },
    { fault: 'expired', kind: 'account', httpStatus: 403 },
    { fault: 'notFound', kind: 'gone', httpStatus: 404 },
    { fault: 'unavailable', kind: 'unavailable', httpStatus: 503 },
  ]
  for (const { fault, ...told } of cases) {
    // The same fault is met as a plain stream and as an HLS list, and has to get the same kind and
    // status both ways.
    for (const address of [channel(1, fault), channel(1, fault).replace('.ts', '.m3u8')]) {
      await open(address)
      await expect.poll(errors, { message: address }).toMatchObject([told])
    }
  }
  for (const { address, kind } of [
    { address: 'http://127.0.0.1:9/live.ts', kind: 'unreachable' },
    { address: `${program.provider.address}/guide.xml`, kind: 'webPage' },
    { address: 'rtsp://127.0.0.1:9/live', kind: 'unreachable' },
    { address: 'file:///etc/hostname', kind: 'network' },
  ]) {
    await open(address)
    await expect.poll(errors, { message: address }).toMatchObject([{ kind }])
  }
})

test('a copy-protected film is called that at once', async () => {
  const key = '#EXT-X-KEY:METHOD=SAMPLE-AES,URI="skd://film",KEYFORMAT="com.apple.streamingkeydelivery"'
  const list = `#EXTM3U\n#EXT-X-TARGETDURATION:4\n${key}\n#EXTINF:4,\n1.ts\n#EXT-X-ENDLIST\n`
  // The segment is a single letter that can't be played, so the kind has to come from the key in
  // the list.
  const { address, close } = await serve({ 'film.m3u8': list, '1.ts': 'x' })
  await open(`${address}/film.m3u8`)
  await expect.poll(errors).toMatchObject([{ kind: 'protected' }])
  close()
})

test('a stream that breaks off is played to its end first', async () => {
  program.provider.faults.set('droppedStream', { seconds: 0.5 })
  await open(channel(1))
  await expect.poll(errors).toMatchObject([{ kind: 'network' }])
  expect((await played()).playing).toBe(false)
  // The error comes only after what had arrived was shown: more than three seconds were played
  // although the connection broke off.
  expect((await played()).positionMs).toBeGreaterThan(3000)
})

test('a stream that ends before its first picture has lost its connection, whatever decodes it', async () => {
  const server = createServer((request, response) => {
    get(program.provider.address + request.url, (answer) => {
      answer.on('readable', () => {
        // `read` returns null until 8000 bytes have come. On a busy machine, a shorter first piece might not be
        // recognised as a stream.
        const start = answer.read(8000) as Buffer | null
        if (!start) return
        // Drops the provider's answer once the first 8000 bytes are here. The engine gets these
        // and then a regular end of the response, too little for a first picture.
        answer.destroy()
        response.write(start)
        response.end()
      })
    })
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  // Channel 1 goes to Chromium and channel 8 through ffmpeg. Both have to report the same kind.
  for (const number of [1, 8]) {
    await open(`http://127.0.0.1:${port}/live/demo/demo/${number}.ts`)
    await expect.poll(errors, { message: `channel ${number}` }).toMatchObject([{ kind: 'ended' }])
  }
  server.close()
})

test('a film whose connection once broke still comes to its end', async () => {
  program.provider.faults.set('brokenBody', { times: 1 })
  await open(film('1.mp4'))
  await untilItPlays()
  await page.evaluate(() => main.engine.seek(59_000))
  await expect.poll(ends).toEqual(['completed'])
})

test('a film that is cut short or damaged plays to its end', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'qorvane-film-'))
  const path = join(folder, 'film.mp4')
  const picture = '-f lavfi -i testsrc2=s=320x180:r=25:d=4 -c:v libx264 -preset ultrafast'
  // `faststart` puts the index of the film at its front. The half that remains of a shortened film
  // thus still has the index, which also names frames that are no longer there.
  execFileSync('ffmpeg', `-v error -f lavfi -i sine=d=4 ${picture} -c:a aac -movflags +faststart ${path}`.split(' '))
  const whole = await readFile(path)
  await rm(folder, { recursive: true })
  const half = whole.length >> 1
  const films = [
    { what: 'cut short', bytes: whole.subarray(0, half), endMs: 1500 },
    { what: 'damaged', bytes: Buffer.from(whole).fill(0, half, half + 20_000), endMs: 3500 },
  ]
  for (const { what, bytes, endMs, hasRanges } of films.flatMap((one) => [
    { ...one, hasRanges: true },
    { ...one, what: `${one.what}, without ranges`, hasRanges: false },
  ])) {
    const { origin } = await serveForTest(({ headers }, response) => {
      const from = hasRanges ? Number(/^bytes=(\d+)-/.exec(headers.range ?? '')?.[1] ?? 0) : 0
      // The index of a shortened film points past its end, so the engine may ask for bytes that
      // don't exist. The answer to that is 416, as from an ordinary web server.
      if (from >= bytes.length) return void response.writeHead(416).end()
      const range = `bytes ${from}-${bytes.length - 1}/${bytes.length}`
      response.writeHead(hasRanges ? 206 : 200, {
        'Content-Length': bytes.length - from,
        ...(hasRanges && { 'Content-Range': range }),
      })
      response.end(bytes.subarray(from))
    })
    await open(`${origin}/film.mp4`)
    await expect.poll(ends, { message: what }).toEqual(['completed'])
    expect((await played()).positionMs, what).toBeGreaterThan(endMs)
  }
})

test('a film that is refused in the middle says why', async () => {
  // Holding back the body keeps the end of the film from being loaded early. The jump to 58 s then
  // needs a new request, and that one meets the refusal set below.
  program.provider.faults.set('stalledBody', { only: '/movie/' })
  await open(film('1.mp4'))
  await untilItPlays()
  program.provider.faults.clear('stalledBody')
  program.provider.faults.set('unauthorised', { only: '/movie/' })
  await page.evaluate(() => main.engine.seek(58_000))
  await expect.poll(errors).toMatchObject([{ kind: 'account', httpStatus: 401 }])
})

test('a picture that the machine is too slow to convert gets smaller, and the next channel begins so', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'qorvane-slow-'))
  const { PATH } = process.env
  onTestFinished(async () => {
    process.env.PATH = PATH
    await rm(folder, { recursive: true })
  })
  // An ffmpeg that is too slow: it reads half as fast as the stream plays, unless it makes the picture smaller.
  const slow = `#!/bin/sh\nPATH='${PATH}'\ncase "$*" in *960*) ;; *) set -- -readrate 0.5 "$@" ;; esac\nexec ffmpeg "$@"\n`
  // The script stands before the real ffmpeg in `PATH` under the same name. It first restores the
  // old `PATH` for itself, as its `exec ffmpeg` would otherwise start the script again and again.
  await writeFile(join(folder, 'ffmpeg'), slow, { mode: 0o755 })
  process.env.PATH = `${folder}:${PATH}`
  await open(channel(4))
  await untilItPlays()
  expect((await played()).width).toBe(1280)
  await expect.poll(async () => (await played()).width, { timeout: 20_000 }).toBe(960)
  await open(channel(4))
  await untilItPlays()
  // Right after the start the picture is 960 wide, with no poll for it: the engine remembered the
  // smaller size and didn't have to fall behind again.
  expect((await played()).width).toBe(960)
  expect(await errors()).toEqual([])
})

test('two pictures side by side, and nothing left after twenty changes', async () => {
  program.provider.faults.set('lateEnd', { only: '/live/demo/', seconds: 0.15, status: 403 })
  let startedWorkers = 0
  page.on('worker', () => startedWorkers++)
  await page.evaluate(
    async (address) => {
      const second = await watchedEngine()
      Object.assign(globalThis, { second })
      await second.open(address)
    },
    channel(5).replace('/demo/demo/', '/trial/demo/'),
  )
  for (let change = 0; change < 20; change++) {
    // Mixes channels with and without ffmpeg: changes 0 to 5 open channels 1, 3, 1, 3, 2 and 3.
    // Channel 2 is the one whose sound needs ffmpeg, so processes come and go as well.
    await open(channel(change % 5 === 4 ? 2 : 1 + (change % 2) * 2))
    // Gives true when it plays, and otherwise the list of errors. That list never equals true, but
    // it appears in the message if the wait runs out.
    await expect.poll(async () => (await played()).playing || (await errors())).toBe(true)
  }
  // Workers are reused, since a slow television takes long to start one for each channel.
  expect(startedWorkers).toBeLessThan(4)
  await page.evaluate(() => main.engine.dispose())
  // One stream is left, that of the second engine: disposing of `main` must not touch it.
  await expect.poll(() => program.provider.openStreams).toBe(1)
  expect(await page.evaluate(() => (globalThis as unknown as { second: WatchedEngine }).second.engine.playing)).toBe(
    true,
  )
  await page.evaluate(() => (globalThis as unknown as { second: WatchedEngine }).second.engine.dispose())
  await expect.poll(() => program.provider.openStreams).toBe(0)
  // A single worker is left, which the engine keeps ready for the next stream.
  await expect.poll(() => page.workers().length).toBe(1)
  expect(await page.locator('video').count()).toBe(0)
  const processes = execFileSync('ps', ['-o', 'ppid=,comm=', '-A'], { encoding: 'utf8' })
  // The pattern has no end mark, so a finished ffmpeg that was never collected, which `ps` lists
  // with an addition to its name, counts as left over too.
  expect(processes).not.toMatch(new RegExp(`^\\s*${process.pid} ffmpeg`, 'm'))
})

test('the bare player of debug builds plays a film with its headers, and tells what it cannot play', async () => {
  program.provider.requests.length = 0
  await page.evaluate(async (address) => {
    const bare = await watchedEngine('fullScreen', { backend: 'platformPlayer' })
    Object.assign(globalThis, { bare })
    await bare.open(address, { Referer: 'http://tv.test/' })
    // Jumps to one second before the end, so that `completed` comes soon.
    await bare.engine.seek(bare.engine.durationMs - 1000)
  }, film('1.mp4'))
  const told = (name: string) => page.evaluate((name) => bare.events.some((event) => event.name === name), name)
  await expect.poll(() => told('completed')).toBe(true)
  expect(await told('stats')).toBe(true)
  // A set drops repeats: it equals this one only if each request, also those after the jump,
  // carried the header.
  expect(new Set(program.provider.requests.map(({ headers }) => headers.referer))).toEqual(new Set(['http://tv.test/']))
  // A transport stream is refused in two ways, by the rejected `open` and by an error event, and
  // callers may rely on either.
  await expect(page.evaluate((address) => bare.open(address), channel(1))).rejects.toThrow('source')
  expect(await told('error')).toBe(true)
  await page.evaluate(() => bare.engine.dispose())
})
