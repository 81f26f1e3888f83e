import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { httpTransport } from '../../platform/node/http_transport.ts'
import { RemoteFile } from './film_file.ts'
import { ProviderConnections } from './provider_connections.ts'

const film = Buffer.from(Array.from({ length: 3 * 1024 * 1024 }, (_, i) => (i >> 8) ^ i))
const ranges: string[] = []
const open = new Set<ServerResponse>()
let mostOpen = 0
let knowsRanges = true
let refusals = 0
let breaks = 0

const server = createServer(({ headers }, response) => {
  open.add(response)
  response.on('close', () => open.delete(response))
  mostOpen = Math.max(mostOpen, open.size)
  if (headers.range && refusals > 0) {
    refusals--
    response.writeHead(403).end('Max connections reached')
    return
  }
  const [, from = '0'] = /bytes=(\d+)/.exec((knowsRanges && headers.range) || '') ?? []
  ranges.push(from)
  response.writeHead(from === '0' ? 200 : 206, { 'Content-Length': film.length - Number(from) })
  if (breaks > 0) {
    breaks--
    response.write(film.subarray(Number(from), Number(from) + 1_000_000), () => response.destroy())
  } else response.end(film.subarray(Number(from)))
})
beforeAll(() => new Promise<void>((done) => server.listen(0, '127.0.0.1', () => done())))
afterAll(() => server.close())
afterEach(() => {
  ranges.length = mostOpen = 0
  knowsRanges = true
})

async function openFilm() {
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/film.mkv`
  const lookup = { resolveStreamHost: async () => ({ address, headers: {} }) }
  const { client } = new ProviderConnections(httpTransport, lookup).use(address, {}, new AbortController().signal)
  const stopping = new AbortController()
  const answer = await client({ url: address, signal: stopping.signal })
  return new RemoteFile(client, address, film.length, answer, stopping)
}

async function read(file: RemoteFile, from: number, length: number) {
  const chunks: Uint8Array[] = []
  let got = 0
  for await (const chunk of file.read(from, new AbortController().signal)) {
    chunks.push(chunk)
    got += chunk.length
    if (got >= length) break
  }
  return Buffer.concat(chunks).subarray(0, length)
}

test('readers that come one after the other share one connection, and what was read already', async () => {
  const file = await openFilm()
  const end = film.length - 1000
  for (const from of [0, 100, end, end, 0, 70_000]) {
    expect((await read(file, from, 1000)).equals(film.subarray(from, from + 1000)), `from ${from}`).toBe(true)
  }
  expect((await read(file, 0, film.length)).equals(film)).toBe(true)
  expect(mostOpen).toBe(1)
  // The seven reads above take at most four requests.
  expect(ranges.length).toBeLessThanOrEqual(4)
})

test('a provider that always sends the whole film is read up to the wanted place', async () => {
  knowsRanges = false
  const file = await openFilm()
  expect((await read(file, 2_000_000, 1000)).equals(film.subarray(2_000_000, 2_001_000))).toBe(true)
})

test('a provider may count the old connection for a while', async () => {
  const file = await openFilm()
  refusals = 1
  expect((await read(file, 2_000_000, 1000)).equals(film.subarray(2_000_000, 2_001_000))).toBe(true)
})

test('a connection that breaks is taken up where it broke', async () => {
  breaks = 2
  const file = await openFilm()
  expect((await read(file, 0, film.length)).equals(film)).toBe(true)
})
