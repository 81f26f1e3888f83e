/*
 * Plays short films through `HlsContent` with the real ffmpeg and counts with ffprobe what comes
 * out, so both programs must be installed. ffmpeg asks a local server, whose handler passes the
 * request to `content.serve`; the bytes come from memory by way of `client` and a test's `give`,
 * which may delay, split or refuse them. Each test awaits `examine` before it reads a stream. The
 * films are made once, when the module loads, and are shared.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { StreamError, streamFailure, streamFailureOf } from '../../core/errors/stream_failure.ts'
import { readHlsList } from '../../core/network/hls_list.ts'
import type { MediaEvent } from '../../platform/contracts.ts'
import { serveForTest } from '../../platform/node/fixture_server.ts'
import { HlsContent } from './hls_content.ts'

/** The files of a film: pictures in segments of 2 s, in two sizes, and AC-3 and AAC in segments of 3 s. */
const files = (() => {
  const folder = mkdtempSync(join(tmpdir(), 'qorvane-hls-'))
  const make = (name: string, options: string) => {
    const form = `-f hls -hls_playlist_type vod -hls_segment_filename ${name}_%d.ts ${name}.m3u8`
    execFileSync('ffmpeg', `-v error -f lavfi -i ${options} ${form}`.split(' '), { cwd: folder })
  }
  // At 25 pictures per second, `-g 50` gives a key frame at least every 2 s, where ffmpeg can cut.
  // So 12 s make six segments, `_0` to `_5`, and the tests count on that number.
  const picture = '-c:v libx264 -preset ultrafast -g 50 -hls_time 2'
  make('small', `testsrc2=s=160x90:r=25:d=12 ${picture}`)
  make('large', `testsrc2=s=320x180:r=25:d=12 ${picture}`)
  make('sound', 'sine=d=12 -c:a ac3 -hls_time 3')
  make('other', 'sine=d=12 -c:a aac -hls_time 3')
  const made = new Map(readdirSync(folder).map((name) => [name, readFileSync(join(folder, name))]))
  rmSync(folder, { recursive: true })
  return made
})()

/**
 * Each variant names AC-3 while `decodes` below is empty, so `isAllUndecodable` holds for this
 * list. The two large variants share one playlist and differ in bandwidth and sound group.
 */
const main = `#EXTM3U
#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="other",URI="other.m3u8"
#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="a",URI="sound.m3u8"
#EXT-X-STREAM-INF:BANDWIDTH=200000,RESOLUTION=160x90,CODECS="avc1,ac-3",AUDIO="a"
small.m3u8
#EXT-X-STREAM-INF:BANDWIDTH=800000,RESOLUTION=320x180,CODECS="avc1,ac-3",AUDIO="other"
large.m3u8
#EXT-X-STREAM-INF:BANDWIDTH=900000,RESOLUTION=320x180,CODECS="avc1,ac-3",AUDIO="a"
large.m3u8
`

/** Opens the film at this provider. `give` sends a file, or fails. */
async function openFilm(
  host: string,
  give = async function* (name: string) {
    yield files.get(name)!
  },
) {
  const base = `http://${host}/`
  const { signal } = new AbortController()
  const asked: string[] = []
  const told: MediaEvent[] = []
  const server = await serveForTest((request, response) => {
    content.serve(request, response, new URL(request.url!, 'http://host'), signal).catch(() => {
      if (response.headersSent) response.destroy()
      else response.writeHead(502).end()
    })
  })
  const content = new HlsContent(
    {
      request: { id: '', address: `${base}main.m3u8`, headers: {}, decodes: [], bufferSeconds: 4 },
      async client({ url }) {
        const name = url.slice(base.length)
        asked.push(name)
        const pieces = give(name)
        // Waits for the first piece before answering. A `give` that throws at once thus fails the
        // request itself, not a body already begun, and its first delay is time spent waiting for
        // the answer.
        const first = await pieces.next()
        async function* body() {
          if (!first.done) yield first.value
          yield* pieces
        }
        return {
          status: 200,
          headers: {},
          url,
          body: Readable.toWeb(Readable.from(body())) as ReadableStream<Uint8Array<ArrayBuffer>>,
        }
      },
      ownAddress: `${server.origin}/`,
      signal,
      tell: (event) => told.push(event),
      announce: () => {},
    },
    readHlsList(main, `${base}main.m3u8`),
  )
  const countOf = (name: string) => new Set(asked.filter((one) => one.startsWith(`${name}_`))).size
  // Makes a new object at each call. `HlsConversion` compares choices by identity: a new one
  // starts at `atSeconds`, the same one goes on where the last run ended.
  const choice = (atSeconds: number) => ({ audio: null, subtitle: null, atSeconds })
  /** Reads the stream. Gives the kinds of tracks that come, and the time at which its picture is told to begin. */
  const read = async (wanted: ReturnType<typeof choice>) => {
    const parts = await Array.fromAsync(content.stream(wanted, signal))
    const options =
      '-v error -count_packets -show_entries stream=codec_type,nb_read_packets -of json -f mpegts -i pipe:0'
    const input = Buffer.concat(parts.map(({ bytes }) => bytes))
    const { streams } = JSON.parse(execFileSync('ffprobe', options.split(' '), { input }).toString()) as {
      streams: { codec_type: string; nb_read_packets?: string }[]
    }
    const start = told.findLast((event) => event.type === 'start')!
    // A track that is announced but carries no packets has no count, and is left out.
    return { kinds: streams.flatMap((one) => (one.nb_read_packets ? one.codec_type : [])), pictureAt: start.seconds }
  }
  return { content, choice, countOf, read }
}

test('a film for ffmpeg comes in its best quality, and keeps the sound of its own playlist, and its clock, after a jump', async () => {
  const { content, choice, countOf, read } = await openFilm('fast.test')
  await content.examine()
  expect((await read(choice(0))).kinds).toEqual(['video', 'audio'])
  // Segments of 2 s leave out 4 s of the picture, as the next one ends at 6. Those of 3 s leave
  // out 3 s of the sound, and the run counts from the smaller. The picture follows 1 s later, at 3
  // + 1 = 4.
  const { kinds, pictureAt } = await read(choice(5))
  expect(kinds).toEqual(['video', 'audio'])
  expect(pictureAt).toBeCloseTo(4, 1)
  expect([countOf('small'), countOf('large')]).toEqual([0, 6])
})

test('where the line is too slow for that, the rest comes in a quality that it takes', async () => {
  const { content, choice, countOf, read } = await openFilm('slow.test', async function* (name) {
    const file = files.get(name)!
    for (let at = 0; at < file.length; at += 1000) {
      yield file.subarray(at, at + 1000)
      // 1000 bytes per 200 ms are 40,000 bits per second, below each variant's bandwidth. At such
      // a speed `bestVariantPlace` falls back to the variant that needs least, `small`.
      if (name.startsWith('large_')) await wait(200)
    }
  })
  await content.examine()
  // Both runs must get this same object, or the second would start over at 0.
  const wanted = choice(0)
  await Array.fromAsync(content.stream(wanted, new AbortController().signal))
  expect(await content.isOver()).toBe(false)
  expect((await read(wanted)).kinds).toEqual(['video', 'audio'])
  expect(await content.isOver()).toBe(true)
  expect(countOf('small')).toBe(6)
})

test('a provider that takes long to answer counts as waiting, and not as slow converting', async () => {
  const { content, choice } = await openFilm('late.test', async function* (name) {
    if (name.startsWith('large_')) await wait(300)
    yield files.get(name)!
  })
  await content.examine()
  const parts = await Array.fromAsync(content.stream(choice(0), new AbortController().signal))
  // Six segments at 300 ms each make 1800 ms if they follow one another. The bound of 1100 still
  // holds if two of them are waited for before the first part, as 4 × 300 = 1200.
  expect(parts.at(-1)!.waitedMs! - parts[0]!.waitedMs!).toBeGreaterThan(1100)
})

test('a film whose last segment is missing ends all the same', async () => {
  const { content, choice, read } = await openFilm('short.test', async function* (name) {
    // The whole film is shorter than `mostMissingSeconds`, so one converted part is enough for the
    // run to count as being at its end, and the refusal isn't thrown.
    if (name === 'large_5.ts') throw new StreamError(streamFailure('gone', 'HTTP 404'))
    yield files.get(name)!
  })
  await content.examine()
  expect((await read(choice(0))).kinds).toEqual(['video', 'audio'])
  expect(await content.isOver()).toBe(true)
})

test('a refused film tells why, also when ffmpeg is refused', async () => {
  const { content, choice, read } = await openFilm('refused.test', async function* (name) {
    if (name.endsWith('.ts')) throw new StreamError(streamFailure('concurrent', 'HTTP 458'))
    yield files.get(name)!
  })
  await content.examine()
  // Playlists still come, so `examine` passes. No part is ever converted, so `hasBegun` stays
  // false and the refusal is thrown although just 12 s are missing.
  expect(await read(choice(0)).catch(streamFailureOf)).toMatchObject({ kind: 'concurrent' })
})

test('a protected film says so before anything is converted', async () => {
  const { content } = await openFilm('protected.test', async function* () {
    yield Buffer.from('#EXTM3U\n#EXT-X-KEY:METHOD=SAMPLE-AES,URI="skd://film"\n#EXTINF:4,\n1.ts\n#EXT-X-ENDLIST\n')
  })
  expect(await content.examine().catch(streamFailureOf)).toMatchObject({ kind: 'protected' })
})
