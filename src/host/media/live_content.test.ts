/*
 * Feeds transport streams to `LiveStream` and `LiveContent` without a provider, and checks times,
 * tracks and conversion. Where only times and tables matter, the streams are built from hand-made
 * packets; where pictures or codecs matter, ffmpeg makes them, and ffmpeg or ffprobe examines what
 * comes out. The pace of an archive is simulated with fake timers.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { expect, onTestFinished, test, vi } from 'vitest'
import { pause } from '../../core/pause.ts'
import type { MediaEvent } from '../../platform/contracts.ts'
import { LiveContent } from './live_content.ts'
import { LiveStream } from './live_stream.ts'
import { StreamFilter } from './transport_stream.ts'

const never = new AbortController().signal
const context = {
  request: { id: '', address: '', headers: {}, decodes: [], bufferSeconds: 4 },
  client: () => Promise.reject(new Error('not needed')),
  ownAddress: '',
  signal: never,
  tell: () => {},
  announce: () => {},
}

/** The tables of a programme with a sound track for each language. */
function tablesOf(...languages: string[]) {
  const streams = languages.map((language, i) => {
    const descriptor = Buffer.from([0x0a, 4, ...Buffer.from(language), 0])
    // The entry must name the same pid as the object below: 0xe1 and `i` are 0x100 + `i` beneath
    // three set bits.
    const entry = Buffer.concat([Buffer.from([0x0f, 0xe1, i, 0xf0, descriptor.length]), descriptor])
    return { pid: 0x100 + i, kind: 'audio' as const, mime: 'audio/mp4a-latm', language, entry }
  })
  return new StreamFilter({ number: 1, clockPid: 0x100, streams }, streams).tables
}

/** A packet of the first sound track, with a time stamp. */
function soundAt(seconds: number) {
  const packet = Buffer.alloc(188)
  const ticks = Math.round(seconds * 90_000)
  packet.set([0x47, 0x41, 0, 0x10, 0, 0, 1, 0xc0, 0, 0, 0x80, 0x80, 5, 1])
  // The 15 bits above the lowest 15, with a marker bit at the end. One second is 90,000 ticks:
  // 90,000 >> 15 is 2, so 5 is written here, and the remaining 24,464 become 48,929 below. The top
  // three bits are fixed at zero above, so times must stay under 2 ** 30 ticks, about 11,930
  // seconds.
  packet.writeUInt16BE((((ticks >> 15) << 1) & 0xffff) | 1, 14)
  packet.writeUInt16BE(((ticks << 1) & 0xffff) | 1, 16)
  return packet
}

async function* sent(chunks: readonly Buffer[]) {
  yield* chunks
}

test('another track goes on where the player is, however small the pieces are in which a stream comes', async () => {
  const seconds = Array.from({ length: 2000 }, (_, i) => i / 100)
  const live = new LiveStream(sent([tablesOf('eng'), ...seconds.map(soundAt)]))
  live.keptSeconds = 13
  const programme = (await live.nextProgramme())!
  const readTo = async (end: number) => {
    let first: number | null = null
    for await (const piece of live.read(programme, never)) {
      first ??= piece.seconds
      if (piece.seconds >= end) break
    }
    return first
  }
  await readTo(18)
  live.goBackTo(10)
  expect(await readTo(18)).toBeCloseTo(10, 1)
  // Counts from where the last reading began, as a player does whose stream started anew there: 10
  // + 2 = 12.
  live.goBackTo(2)
  expect(await readTo(18)).toBeCloseTo(12, 1)
})

test('what players get of a looped channel has one even time', async () => {
  const tables = tablesOf('eng')
  const live = new LiveStream(sent([tables, ...[0, 0.5, 1, 0, 0.5].map(soundAt)]))
  const packets: Buffer[] = []
  for await (const piece of live.read((await live.nextProgramme())!, never)) packets.push(piece.packets)
  // The stream's 0 becomes 10. Where the loop falls from 1 back to 0, the time goes on by 0.62
  // instead, from 11 to 11.62, and the next distance is 0.5 again.
  expect(Buffer.concat(packets)).toEqual(Buffer.concat([tables, ...[10, 10.5, 11, 11.62, 12.12].map(soundAt)]))
})

// At most 33 seconds can be left out: the 35 that were seen, less the 2 that are sent again for
// the player. `speedAt` tells how many times faster than playback the archive sends at a given
// second. At four times the speed, the limit of 5 seconds ends it after 20.
test.each([
  { archive: 'sends in advance', speedAt: () => Infinity, leftOut: 33, tookMs: 0 },
  { archive: 'sends as one watches', speedAt: () => 1, leftOut: 1, tookMs: 1500 },
  {
    archive: 'does so after its first seconds',
    // Ten seconds come at once and about one more in the next 1.5 seconds, which makes 11.
    speedAt: (at: number) => (at < 10 ? Infinity : 1),
    leftOut: 11,
    tookMs: 1500,
  },
  {
    archive: 'is slow at first, as it is far away',
    // The first second takes about 1.1 seconds to come, and the other 32 take as long again at 30
    // times the speed. That is within the tolerance of 700 ms.
    speedAt: (at: number) => (at < 1 ? 0.5 + at : 30),
    leftOut: 33,
    tookMs: 2500,
  },
  { archive: 'sends four times as fast', speedAt: () => 4, leftOut: 20, tookMs: 5000 },
])('what was seen of a stream is left out as far as it comes soon, where an archive $archive', async (row) => {
  // `performance` must be faked along with the timers, since the time that `examine` takes is
  // measured with it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  onTestFinished(() => void vi.useRealTimers())
  async function* archive() {
    yield tablesOf('eng')
    for (let at = 0; at < 60; at += 0.1) {
      if (row.speedAt(at) < Infinity) await pause(100 / row.speedAt(at), never)
      yield soundAt(at)
    }
  }
  const content = new LiveContent({ ...context, request: { ...context.request, seenSeconds: 35 } }, archive())
  const startedAt = performance.now()
  const examined = content.examine().then(() => performance.now() - startedAt)
  // Longer than the 5 seconds for which a stream may be left out, so `examine` can finish in each
  // row.
  await vi.advanceTimersByTimeAsync(6000)
  expect(Math.abs((await examined) - row.tookMs)).toBeLessThan(700)
  const { leftOutSeconds } = content.present({ audio: null, subtitle: null, atSeconds: 0 })
  expect(Math.abs(leftOutSeconds - row.leftOut)).toBeLessThan(2)
})

test('what tables name and nobody sends is left out until it comes', async () => {
  const late = soundAt(3)
  // Changes the low byte of the pid from 0x100 to 0x101, which makes this a packet of the second
  // track.
  late[2] = 1
  const live = new LiveStream(sent([tablesOf('eng', 'fra'), ...[0, 1, 2].map(soundAt), late]))
  const found: (string | null)[][] = []
  for (let programme; (programme = await live.nextProgramme());) {
    found.push(programme.streams.map(({ language }) => language))
    for await (const _ of live.read(programme, never));
  }
  expect(found).toEqual([['eng'], ['eng', 'fra']])
})

test('each part of a stream has the tracks of its own, also when the next part is here already', async () => {
  const told: MediaEvent[] = []
  const languages = ['eng', 'fra', 'spa']
  const tell = (event: MediaEvent) => void told.push(event)
  const content = new LiveContent(
    { ...context, tell },
    sent(languages.flatMap((language, i) => [tablesOf(language), soundAt(i)])),
  )
  // Gives the source a turn of the event loop, so that later parts can arrive before the first one
  // is asked for.
  await new Promise(setImmediate)
  do {
    for await (const _ of content.stream({ audio: null, subtitle: null, atSeconds: 0 }, never));
  } while (!(await content.isOver()))
  // Any event other than `tracks` becomes `false` here and fails the comparison, so each part must
  // tell its tracks once and nothing else may be told.
  expect(told.map((event) => event.type === 'tracks' && event.tracks[0]!.language)).toEqual(languages)
})

test('a joined stream keeps its time and its codecs through advertisements with another sound', async () => {
  const make = (sound: string, at: number) => {
    const sources = '-v error -f lavfi -i testsrc2=s=320x180:r=25 -f lavfi -i sine -t 2'
    const encoding = `-c:v libx264 -preset ultrafast -c:a ${sound} -output_ts_offset ${at} -f mpegts -`
    // Without `maxBuffer`, `execFileSync` fails once the output exceeds its default limit.
    return execFileSync('ffmpeg', `${sources} ${encoding}`.split(' '), { maxBuffer: Infinity })
  }
  const told: string[] = []
  const tell = ({ type }: MediaEvent) => void told.push(type)
  const parts = sent([make('ac3', 0), make('aac', 2), make('ac3', 4)])
  const content = new LiveContent({ ...context, tell }, parts, { isJoined: true })
  const all = await Array.fromAsync(content.stream({ audio: null, subtitle: null, atSeconds: 0 }, never))
  expect(await content.isOver()).toBe(true)
  expect(all.at(-1)!.seconds).toBeCloseTo(6, 0)
  // Each part has a conversion of its own, but only the start of the first may reach the page,
  // which counts its time through all of them.
  expect(told.filter((type) => type === 'start')).toHaveLength(1)
  const input = Buffer.concat(all.map(({ bytes }) => bytes))
  const entries = '-v error -show_entries packet=codec_type,pts_time:stream=codec_name -of json -f mpegts -i pipe:0'
  const { packets, streams } = JSON.parse(execFileSync('ffprobe', entries.split(' '), { input }).toString()) as {
    packets: { codec_type: string; pts_time: string }[]
    streams: { codec_name: string }[]
  }
  expect(streams.map(({ codec_name }) => codec_name)).toEqual(['h264', 'aac'])
  const pictures = packets.filter(({ codec_type }) => codec_type === 'video').map(({ pts_time }) => Number(pts_time))
  // Three parts of 2 seconds with 25 pictures each second make 150, so at most four may be lost
  // where the parts meet.
  expect(pictures.length).toBeGreaterThan(145)
  expect(Math.max(...pictures) - Math.min(...pictures)).toBeCloseTo(6, 0)
})

function interlacedStream(options = '') {
  const source = '-v error -f lavfi -i testsrc2=s=320x180:r=50 -t 2 -vf interlace=lowpass=0'
  // `options` stands directly before `-f`, so it must end with a space unless it is empty.
  const encoding = `-c:v libx264 -preset ultrafast -x264-params interlaced=1:cqm=jvt ${options}-f mpegts -`
  return execFileSync('ffmpeg', `${source} ${encoding}`.split(' '), { maxBuffer: Infinity })
}

test('pictures that are encoded anew come from the first on, also just before the broadcast’s clock starts anew', async () => {
  // A time stamp has 33 bits and counts 90,000 ticks a second, so it starts anew after about
  // 95,443.7 seconds. The stream begins 30 seconds before that.
  const restartSeconds = 2 ** 33 / 90_000
  const content = new LiveContent(context, sent([interlacedStream(`-output_ts_offset ${restartSeconds - 30} `)]))
  let seconds = 0
  for await (const part of content.stream({ audio: null, subtitle: null, atSeconds: 0 }, never)) ({ seconds } = part)
  expect(seconds).toBeCloseTo(2, 0)
})

test('interlaced pictures come whole, unless the device is too slow', async () => {
  const stream = interlacedStream()
  for (const { decodes, isWoven } of [
    { decodes: [], isWoven: false },
    { decodes: ['video/avc;interlaced'], isWoven: true },
  ]) {
    const content = new LiveContent({ ...context, request: { ...context.request, decodes } }, sent([stream]))
    const parts: Buffer[] = []
    for await (const { bytes } of content.stream({ audio: null, subtitle: null, atSeconds: 0 }, never))
      parts.push(bytes)
    // ffmpeg writes the counts of `idet` to its error output, which `execFileSync` wouldn't
    // return.
    const { stderr } = spawnSync('ffmpeg', '-f mpegts -i - -vf idet -f null -'.split(' '), {
      input: Buffer.concat(parts),
    })
    const [, woven, whole] = /Multi frame detection: TFF: *(\d+) .*Progressive: *(\d+)/.exec(stderr.toString())!
    // Compares the counts instead of expecting exact ones, since `idet` judges each picture by its
    // content and may misjudge a few.
    expect(Number(woven) > Number(whole)).toBe(isWoven)
  }
})
