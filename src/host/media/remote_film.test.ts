import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { expect, onTestFinished, test } from 'vitest'
import { mediaPaths } from '../../core/network/media_paths.ts'
import type { MediaEvent } from '../../platform/contracts.ts'
import { serveForTest } from '../../platform/node/fixture_server.ts'
import { httpTransport } from '../../platform/node/http_transport.ts'
import { MediaSession } from './media_session.ts'
import { ProviderConnections } from './provider_connections.ts'

/** A film of eight seconds and some 16 MB, with the index at its end. No browser plays its sound, which is AC-3. */
const film = (() => {
  const folder = mkdtempSync(join(tmpdir(), 'qorvane-film-'))
  const path = join(folder, 'film.mkv')
  const picture = '-f lavfi -i testsrc2=s=640x360:r=25:d=8,noise=alls=20:allf=t -c:v libx264 -preset ultrafast -crf 22'
  execFileSync('ffmpeg', [...`-v error -f lavfi -i sine=d=8 ${picture} -g 50 -c:a ac3`.split(' '), path])
  const bytes = readFileSync(path)
  rmSync(folder, { recursive: true })
  return bytes
})()

/** Opens the film as the page does. The options tell what its provider can do. */
async function openFilm({
  hasRanges = true,
  refusesRanges = false,
  sendsAllAtFirst = false,
  tellsLength = true,
  name = 'film.mkv',
}) {
  const counted = { connections: 0, bytes: 0 }
  const provider = await serveForTest(({ headers }, response) => {
    counted.connections++
    if (refusesRanges && headers.range) return void response.writeHead(416).end()
    const range = hasRanges ? /^bytes=(\d+)-/.exec(headers.range ?? '') : null
    const from = Number(range?.[1] ?? 0)
    response.writeHead(range && !(sendsAllAtFirst && from === 0) ? 206 : 200, {
      ...(sendsAllAtFirst && { 'Accept-Ranges': 'bytes' }),
      ...(tellsLength && { 'Content-Length': film.length - from }),
      ...(range && { 'Content-Range': `bytes ${from}-${film.length - 1}/${film.length}` }),
    })
    function* pieces() {
      for (let at = from; at < film.length; at += 250_000) {
        const piece = film.subarray(at, at + 250_000)
        counted.bytes += piece.length
        yield piece
      }
    }
    Readable.from(pieces(), { highWaterMark: 1 }).pipe(response)
  })
  const told: MediaEvent[] = []
  const leaving = new AbortController()
  onTestFinished(() => leaving.abort())
  const page = await serveForTest((request, response) => {
    session.answer(request, response, new URL(request.url!, 'http://host')).catch(() => response.destroy())
  })
  const lookup = { resolveStreamHost: async (address: string) => ({ address, headers: {} }) }
  const session = new MediaSession(
    { connections: new ProviderConnections(httpTransport, lookup), locateFile: async (path) => path },
    Number(new URL(page.origin).port),
    { id: '', address: `${provider.origin}/${name}`, headers: {}, decodes: [], bufferSeconds: 999 },
    (event) => told.push(event),
    leaving.signal,
  )
  await session.open()
  const source = told.find((event) => event.type === 'source')
  /** Reads the stream until `enough` bytes have come. Gives how many did. */
  const read = async (enough: number) => {
    const answer = await fetch(`${page.origin}/${mediaPaths.transportStream}`)
    let length = 0
    for await (const bytes of answer.body!) if ((length += bytes.length) >= enough) break
    return length
  }
  return { counted, source, read, jumpTo: (atSeconds: number) => session.change({ atSeconds }) }
}

test.each([
  { what: 'tells no length', provider: { tellsLength: false }, reach: 'anywhere' },
  { what: 'sends all at first', provider: { sendsAllAtFirst: true }, reach: 'anywhere' },
  { what: 'knows no ranges', provider: { hasRanges: false }, reach: 'by reading on' },
  { what: 'refuses ranges', provider: { refusesRanges: true }, reach: 'by reading on' },
  { what: 'knows neither', provider: { hasRanges: false, tellsLength: false }, reach: 'nowhere' },
])('a film whose provider $what has its sound, and jumps lead $reach', async ({ provider, reach }) => {
  const { source, read } = await openFilm(provider)
  expect(source).toMatchObject({ form: 'transportStream', durationSeconds: expect.closeTo(8, 1) })
  const { reachableSeconds } = source!
  expect(reachableSeconds === undefined ? 'anywhere' : reachableSeconds > 0 ? 'by reading on' : 'nowhere').toBe(reach)
  expect(await read(100_000)).toBeGreaterThanOrEqual(100_000)
})

test('a jump takes one connection, since the index at the end is known by then', async () => {
  const { counted, read, jumpTo } = await openFilm({})
  await read(film.length * 0.9)
  for (const seconds of [5, 6.5]) {
    counted.connections = 0
    jumpTo(seconds)
    expect(await read(100_000)).toBeGreaterThanOrEqual(100_000)
  }
  expect(counted.connections).toBeLessThanOrEqual(1)
})

test.each([
  { name: 'film.mkv', when: 'at once', mostReads: 1 },
  { name: 'film', when: 'with the jump', mostReads: 1.5 },
])('a provider without ranges, noticed $when: a jump only reads on', async ({ name, mostReads }) => {
  const { counted, read, jumpTo } = await openFilm({ hasRanges: false, name })
  await read(film.length / 4)
  counted.bytes = 0
  jumpTo(3)
  expect(await read(100_000)).toBeGreaterThanOrEqual(100_000)
  expect(counted.bytes / film.length).toBeLessThan(mostReads)
})
