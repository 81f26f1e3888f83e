/*
 * Tests the sample provider from outside, by real HTTP requests to a server on a free port. Each
 * test gets a new provider in the shared variable `provider`, so faults, recorded requests and
 * open streams don't carry over to the next. Tests that need media are skipped where `ffprobe`
 * can't be run. `clocks` has `ffprobe` list the packets of a stream and reduces them to the
 * distinct steps between their times, which are compared with `steady`.
 */
import { spawnSync } from 'node:child_process'
import { afterEach, beforeEach, expect, test, type TestContext } from 'vitest'
import { startProvider, type SampleProvider } from './provider.ts'

let provider: SampleProvider

beforeEach(async () => {
  provider = await startProvider({ channels: 45, movies: 12, series: 3 })
})

afterEach(() => provider.close())

test('playlist, account and guide tell of the same channels, films and episodes', async () => {
  const playlist = await (await get('/playlist.m3u')).text()
  // A dot doesn't match a line break, so each match spans one entry line and the address line
  // below it. `/live/` in the address keeps films and episodes out.
  const entries = [...playlist.matchAll(/tvg-id="(.*?)".*group-title="(.*?)",(.*)\n.*\/live\/demo\/demo\/(\d+)\./g)]
  const categories = new Map(
    (await list('get_live_categories')).map(({ category_id, category_name }) => [category_id, category_name]),
  )
  const channels = await list('get_live_streams')
  expect(channels).toHaveLength(45)
  expect(entries.map(([, ...entry]) => entry)).toEqual(
    channels.map((channel) => [
      channel['epg_channel_id'] ?? '',
      categories.get(channel['category_id']),
      channel['name'],
      String(channel['stream_id']),
    ]),
  )

  const guide = await (await get('/xmltv.php?username=demo&password=demo')).text()
  const inGuide = new Set([...guide.matchAll(/<channel id="(.*?)"/g)].map(([, id]) => id))
  // Channels without a guide are dropped by the empty array. Both sides are sets, so order and
  // repeats don't count.
  const withGuide = channels.flatMap((channel) => channel['epg_channel_id'] ?? [])
  expect(inGuide).toEqual(new Set(withGuide))

  const movies = await list('get_vod_streams')
  expect([...playlist.matchAll(/",(.*)\n.*\/movie\/demo\/demo\/(\d+)\./g)].map(([, ...entry]) => entry)).toEqual(
    movies.map((movie) => [movie['name'], String(movie['stream_id'])]),
  )
  const { episodes } = await (await get(`${player}&action=get_series_info&series_id=3`)).json()
  for (const { title, id, container_extension } of Object.values<Record<string, string>[]>(episodes).flat()) {
    expect(playlist).toContain(`,${title}\n${provider.address}/series/demo/demo/${id}.${container_extension}\n`)
  }
})

test('a live stream goes on without a break where its file begins again', async (context) => {
  needsFfmpeg(context)
  // Together, the segments in the playlist last longer than the file, so they hold the place where it begins again.
  const window = await (await get('/live/demo/demo/5.m3u8')).text()
  // The playlist names its segments relative to its own folder, so that folder is put in front
  // here. `Promise.all` keeps the order of the list, which the joined stream depends on.
  const segments = await Promise.all(
    [...window.matchAll(/^\d+_\d+\.ts$/gm)].map(async ([name]) => (await get(`/live/demo/demo/${name}`)).bytes()),
  )
  expect(segments).toHaveLength(6)
  expect(clocks(Buffer.concat(segments))).toEqual(steady)

  const stream = (await get('/live/demo/demo/1.ts')).body!.getReader()
  expect(clocks(await readBytes(stream, 400_000))).toEqual(steady)
  await stream.cancel()
})

test('with one connection, a second stream is refused until the first is closed', async (context) => {
  needsFfmpeg(context)
  provider.faults.set('oneConnection')
  // `fetch` resolves as soon as the head arrives. The unread body keeps this stream open during
  // the next requests.
  const first = await get('/live/demo/demo/1.ts')
  expect((await get('/movie/demo/demo/1.mp4')).status).toBe(403)
  expect(await (await get(player)).json()).toMatchObject({ user_info: { max_connections: '1', active_cons: '1' } })
  await first.body!.cancel()
  // The server hears of the cancelled body a little later, when its response closes, so the count
  // has to be polled.
  await expect.poll(() => provider.openStreams).toBe(0)
  expect((await get('/movie/demo/demo/1.mp4')).status).toBe(200)
})

test('a fault can strike a stream that already plays, and only once', async (context) => {
  needsFfmpeg(context)
  const stream = (await get('/live/demo/demo/1.ts')).body!.getReader()
  // Waits for the first bytes, so that the fault is switched on while the stream is already
  // playing.
  await readBytes(stream, 1)
  provider.faults.set('droppedStream', { only: '/live/', seconds: 0, times: 1 })
  // Reading without a limit returns normally if the stream ends in good order, so only a broken
  // connection passes here.
  await expect(readBytes(stream, Infinity)).rejects.toThrow('terminated')
  const next = (await get('/live/demo/demo/1.ts')).body!.getReader()
  expect((await readBytes(next, 100_000)).length).toBeGreaterThanOrEqual(100_000)
  await next.cancel()
})

test('a stalling list stops half-way with its connection open', async () => {
  const whole = await (await get('/playlist.m3u')).bytes()
  provider.faults.set('stalledBody')
  const half = Math.floor(whole.length / 2)
  const reader = (await get('/playlist.m3u')).body!.getReader()
  // `readBytes` keeps whole pieces, so equality also shows that nothing beyond the half arrived
  // with them.
  expect(await readBytes(reader, half)).toEqual(Buffer.from(whole.subarray(0, half)))
  expect(provider.requests.at(-1)!.closedAt).toBeUndefined()
  await reader.cancel()
  await expect.poll(() => provider.requests.at(-1)?.closedAt).toBeDefined()
})

test('a film is read in parts', async (context) => {
  needsFfmpeg(context)
  const film = await (await get('/movie/demo/demo/1.mp4')).bytes()
  const size = film.length
  // The last byte in a range header is included, but the end of `part` is not: `bytes=1000-1999`
  // is compared with `subarray(1000, 2000)`, which is 1000 bytes.
  for (const { range, part } of [
    { range: 'bytes=1000-1999', part: [1000, 2000] },
    { range: `bytes=${size - 10}-`, part: [size - 10, size] },
    { range: 'bytes=-7', part: [size - 7, size] },
  ]) {
    const answer = await get('/movie/demo/demo/1.mp4', { range })
    expect(answer.status).toBe(206)
    expect(answer.headers.get('content-range')).toBe(`bytes ${part[0]}-${part[1]! - 1}/${size}`)
    expect(await answer.bytes()).toEqual(film.subarray(...part))
  }
  // Bytes count from 0, so `size` is the first position past the end.
  expect((await get('/movie/demo/demo/1.mp4', { range: `bytes=${size}-` })).status).toBe(416)
})

const player = '/player_api.php?username=demo&password=demo'

function get(path: string, headers: Record<string, string> = {}) {
  return fetch(provider.address + path, { headers })
}

async function list(action: string): Promise<Record<string, unknown>[]> {
  return (await get(`${player}&action=${action}`)).json()
}

/**
 * Returns whole pieces, so often more than `atLeast`, and less if the stream ends first.
 * `Infinity` reads to the end.
 */
async function readBytes(reader: ReadableStreamDefaultReader<Uint8Array>, atLeast: number) {
  const pieces: Uint8Array[] = []
  for (let length = 0; length < atLeast; length += pieces.at(-1)!.length) {
    const { value } = await reader.read()
    if (!value) break
    pieces.push(value)
  }
  return Buffer.concat(pieces)
}

function needsFfmpeg({ skip }: TestContext) {
  // A missing command doesn't throw here: its status is null, which also differs from 0.
  skip(spawnSync('ffprobe', ['-version']).status !== 0, 'ffmpeg is not installed')
}

/**
 * What the clocks of an unbroken stream show: a picture each 40 ms and a piece of sound each 21.3 ms, in ticks of
 * 1/90000 s, and no packet missing.
 */
const steady = { pictureSteps: [3600], soundSteps: [1920], isWhole: true }

function clocks(stream: Buffer): typeof steady {
  const options = '-v debug -show_entries packet=stream_index,dts -of json -i pipe:0'.split(' ')
  // The list of packets can outgrow the default buffer of `spawnSync`, at which the command would
  // be killed.
  const { stdout, stderr } = spawnSync('ffprobe', options, { input: stream, encoding: 'utf8', maxBuffer: 2 ** 28 })
  const { packets } = JSON.parse(stdout) as { packets: { stream_index: number; dts: number }[] }
  const steps = (index: number) => {
    const times = packets.filter((packet) => packet.stream_index === index).map(({ dts }) => dts)
    // `slice(1)` shifts the index by one, so `before` points to the preceding time. Times 0, 3600,
    // 7200 give 3600 twice, and the set leaves [3600]. A gap or a jump back adds a second value.
    return [...new Set(times.slice(1).map((time, before) => time - times[before]!))]
  }
  return { pictureSteps: steps(0), soundSteps: steps(1), isWhole: !/continuity check failed/i.test(stderr) }
}
