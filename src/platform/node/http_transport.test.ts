/*
 * Runs the HTTP transport against real local servers and checks redirects, unpacking, kinds of
 * failure, cancelling, flow control, kept connections and the protection of the home network. A
 * test usually starts a server whose answer depends on the path, sends requests through
 * `httpTransport` and compares the text or the failure's kind. Where Node's own HTTP server is too
 * well-behaved, a bare TCP server takes its place. Connections are pooled by the transport for the
 * whole module, but each test gets its own servers and ports.
 */
import { once } from 'node:events'
import { createServer, type AddressInfo } from 'node:net'
import { Readable } from 'node:stream'
import { brotliCompressSync, deflateSync, gzipSync } from 'node:zlib'
import { expect, onTestFinished, test } from 'vitest'
import { startProvider } from '../../../tools/provider/provider.ts'
import { HttpFailure, type HttpRequest } from '../../core/network/http.ts'
import { withRedirects } from '../../core/network/redirects.ts'
import { readText } from '../../core/network/response_body.ts'
import { closedPort, serveForTest } from './fixture_server.ts'
import { httpTransport } from './http_transport.ts'

/**
 * Turns the outcome into a value to compare. A success becomes 'no failure', so a missing error
 * shows up in the comparison, and an error that isn't an `HttpFailure` is passed on whole.
 */
const failureOf = (work: Promise<unknown>) =>
  work.then(
    () => 'no failure',
    (error: unknown) => (error instanceof HttpFailure ? error.kind : error),
  )

test.each([
  {
    when: 'on the same server',
    // This relative address stays on the first server. The other server's port is merely a query
    // here, which the route ignores.
    to: (port: number) => `/end?${port}`,
    kept: ['host', 'authorization', 'cookie', 'x-own', 'referer'],
  },
  {
    when: 'to another port',
    to: (port: number) => `http://127.0.0.1:${port}/end`,
    kept: ['authorization', 'cookie', 'x-own', 'referer'],
  },
  { when: 'to another host', to: (port: number) => `http://localhost:${port}/end`, kept: ['referer'] },
])('a redirect $when gets only the headers meant for it', async ({ to, kept }) => {
  const other = await serveForTest((_, response) => response.end('there'))
  const server = await serveForTest(({ url }, response) => {
    if (url!.startsWith('/end')) response.end('there')
    else response.writeHead(302, { Location: to(other.port) }).end('moved')
  })
  const headers = { Host: 'provider.example', Authorization: 'a', Cookie: 'b', 'X-Own': 'c', Referer: 'd' }
  const response = await httpTransport({ url: server.origin, headers })
  expect(await readText(response, 100)).toBe('there')
  expect(response.url).toMatch(/end/)

  // The redirected request may have reached either server, so both lists are searched for the path
  // that starts with `/end`.
  const received = [...server.requests, ...other.requests].find(({ url }) => url!.startsWith('/end'))!.headers
  const sent: Record<string, string> = {
    host: 'provider.example',
    authorization: 'a',
    cookie: 'b',
    'x-own': 'c',
    referer: 'd',
  }
  // The names come out in the order of `sent`, so the `kept` lists in the table must follow that
  // order too.
  expect(Object.keys(sent).filter((name) => received[name] === sent[name])).toEqual(kept)
})

test('redirects end: after five, where the caller wants none, and where they lead to another kind of address', async () => {
  const { origin } = await serveForTest(({ url }, response) => {
    // A numbered path leads to the next number without end: `/0` answers with `1`, `/1` with `2`.
    // So the caller's limit alone can stop the chain.
    const location = url === '/stream' ? 'rtsp://127.0.0.1/a' : String(Number(url!.slice(1)) + 1)
    response.writeHead(302, { Location: location }).end()
  })
  expect(await failureOf(httpTransport({ url: `${origin}/0` }))).toBe('unknown')
  const first = await httpTransport({ url: `${origin}/0`, maxRedirects: 0 })
  expect([first.status, first.headers.location]).toEqual([302, '1'])
  expect((await httpTransport({ url: `${origin}/stream` })).status).toBe(302)
})

test.each([
  ['gzip', gzipSync],
  ['deflate', deflateSync],
  ['br', brotliCompressSync],
])('%s is unpacked, and a torn body fails', async (encoding, pack) => {
  // The letter takes two bytes in UTF-8, which makes 600,000 bytes. That is more than two of the
  // unpacker's chunks of 256 KiB, yet below the limit of 1e6 that the reads set.
  const text = 'é'.repeat(300_000)
  const packed = pack(text)
  const { origin } = await serveForTest(({ url }, response) => {
    // The torn answer still announces its full length, so the nine missing bytes show that the
    // connection broke.
    response.writeHead(200, { 'Content-Encoding': encoding, 'Content-Length': url === '/empty' ? 0 : packed.length })
    if (url === '/torn') response.write(packed.subarray(0, -9), () => response.destroy())
    else response.end(url === '/empty' ? undefined : packed)
  })
  expect(await readText(await httpTransport({ url: origin }), 1e6)).toBe(text)
  expect(await readText(await httpTransport({ url: `${origin}/empty` }), 1e6)).toBe('')
  expect(await failureOf(readText(await httpTransport({ url: `${origin}/torn` }), 1e6))).toBe('connectionError')
})

test('a packed body that ends too early although its answer is complete fails too', async () => {
  const { origin } = await serveForTest((_, response) => {
    response.writeHead(200, { 'Content-Encoding': 'gzip' }).end(gzipSync('x'.repeat(1000)).subarray(0, -9))
  })
  // Here the HTTP answer itself is complete, so the error comes from the unpacker. Its code fits
  // none of the patterns for connections, hence 'unknown' instead of 'connectionError'.
  expect(await failureOf(readText(await httpTransport({ url: origin }), 1e6))).toBe('unknown')
})

test('each way to fail has its kind', async () => {
  // Accepts connections but says nothing, so that a handshake or an answer can be waited for in
  // vain.
  const silent = createServer(() => {}).listen(0, '127.0.0.1')
  await once(silent, 'listening')
  onTestFinished(() => void silent.close())
  const silentPort = (silent.address() as AddressInfo).port
  const plain = await serveForTest((request, response) => {
    if (request.url === '/drop') request.socket.destroy()
    else if (request.url === '/changes') response.writeHead(101, { Connection: 'upgrade', Upgrade: 'other' }).end()
    else response.write('begun')
  })
  const secure = await startProvider({ https: true, channels: 1, movies: 1, series: 1, guideChannels: 1 })
  onTestFinished(() => secure.close())
  // Reads the body as well, since some failures come after the headers have arrived.
  const kindOf = (url: string, limits: Partial<HttpRequest> = {}) =>
    failureOf(httpTransport({ url, ...limits }).then((response) => readText(response, 1000)))

  expect(await kindOf(`http://127.0.0.1:${await closedPort()}`)).toBe('connectionError')
  expect(await kindOf(`${plain.origin}/drop`)).toBe('connectionError')
  expect(await kindOf(`${plain.origin}/changes`)).toBe('connectionError')
  // Over HTTPS, connecting includes the TLS handshake, which never ends here. Over plain HTTP, the
  // same server counts as connected at once, so the next two cases run into the limit for an
  // answer instead.
  expect(await kindOf(`https://127.0.0.1:${silentPort}`, { connectTimeoutMs: 50 })).toBe('connectTimeout')
  expect(await kindOf(`http://127.0.0.1:${silentPort}`, { receiveTimeoutMs: 50 })).toBe('receiveTimeout')
  expect(await kindOf(`http://127.0.0.1:${silentPort}`, { answerTimeoutMs: 50 })).toBe('receiveTimeout')
  // The headers and a first piece arrive, so this limit is the one that runs while the body is
  // read.
  expect(await kindOf(`${plain.origin}/stalls`, { receiveTimeoutMs: 300 })).toBe('receiveTimeout')
  expect(await kindOf(secure.address)).toBe('badCertificate')
  expect(await kindOf(`https://127.0.0.1:${plain.port}`)).toBe('tlsError')
  expect(await kindOf('rtsp://127.0.0.1/a')).toBe('unknown')
  // Codes such as `ERR_INVALID_URL` contain underscores, so they miss the pattern for system
  // errors like `ECONNRESET` and end as 'unknown'.
  expect(await kindOf('not an address')).toBe('unknown')
  await expect(httpTransport({ url: 'http://nobody.invalid/' })).rejects.toThrow('host lookup')
})

test('cancelling closes the connection, before the answer and in its midst; so does an unread body', async () => {
  const closed: string[] = []
  const { origin, requests } = await serveForTest((request, response) => {
    request.socket.once('close', () => closed.push(request.url!))
    if (request.url !== '/waits') response.write('x'.repeat(1000))
  })
  const early = new AbortController()
  const waiting = failureOf(httpTransport({ url: `${origin}/waits`, signal: early.signal }))
  // Aborting sooner could hit the connecting phase. The server must have the request first, so
  // that the wait for its answer is what gets cancelled.
  await expect.poll(() => requests.length).toBe(1)
  early.abort()
  expect(await waiting).toBe('cancelled')

  const late = new AbortController()
  const reading = failureOf(readText(await httpTransport({ url: `${origin}/reads`, signal: late.signal }), 1e6))
  late.abort()
  expect(await reading).toBe('cancelled')

  // The server hasn't ended this answer, so cancelling destroys the connection rather than keeping
  // it for reuse.
  await (await httpTransport({ url: `${origin}/unread` })).body.cancel()
  await expect.poll(() => closed).toEqual(['/waits', '/reads', '/unread'])
  // This signal was aborted above, so the request fails before it is sent, and the server's count
  // stays at three.
  expect(await failureOf(httpTransport({ url: origin, signal: late.signal }))).toBe('cancelled')
  expect(requests).toHaveLength(3)
})

test('a slow reader holds the server back, and its pauses are no silence', async () => {
  // Counts the chunks that the server has handed over so far, out of 64 with 1 MiB each.
  let sent = 0
  const chunk = Buffer.alloc(1024 * 1024)
  function* chunks() {
    for (; sent < 64; sent++) yield chunk
  }
  const { origin } = await serveForTest((_, response) => void Readable.from(chunks()).pipe(response))
  const { body } = await httpTransport({ url: origin, receiveTimeoutMs: 1000 })
  const reader = body.getReader()
  let length = (await reader.read()).value!.length
  // The pause is longer than the limit of 1000 ms. It does no harm because the timer runs only
  // while a read waits for bytes.
  await new Promise((resolve) => setTimeout(resolve, 1200))
  // Buffers along the way may fill up, but a transport that ignored the reader's pace would have
  // let nearly all chunks through by now.
  expect(sent).toBeLessThan(32)
  for (let next = await reader.read(); !next.done; next = await reader.read()) length += next.value.length
  expect(length).toBe(64 * chunk.length)
})

test('a kept connection that the server has closed meanwhile is no failure', async () => {
  const used = new WeakSet<object>()
  const { origin, requests } = await serveForTest((request, response) => {
    // A socket serves one request and is cut off at its second, just as a server drops an idle
    // connection at a bad moment.
    if (used.has(request.socket)) request.socket.destroy()
    else response.end('fresh')
    used.add(request.socket)
  })
  for (let i = 0; i < 3; i++) expect(await readText(await httpTransport({ url: origin }), 10)).toBe('fresh')
  // With full reuse there are five requests: one for the first round, then two for each later
  // round, a dropped one and its repetition. The check asks for less, since a connection may not
  // be back in the pool in time.
  expect(requests.length).toBeGreaterThan(3)
})

test('odd headers pass, both ways', async () => {
  let received = ''
  // A bare socket can send what Node's HTTP server would refuse to write: a lone line feed, a
  // control character, a folded line and a space before a colon.
  const server = createServer((socket) => {
    socket.on('data', (data) => {
      received = data.toString()
      socket.end('HTTP/1.1 200\nX-Title: caf\xe9\x01\r\n folded\r\nContent-Length : 2\r\n\r\nok', 'latin1')
    })
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => void server.close())
  const response = await httpTransport({
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/a b?c=é`,
    headers: { 'User-Agent': 'مشغل' },
  })
  expect(await readText(response, 10)).toBe('ok')
  expect(received).toContain('GET /a%20b?c=%C3%A9 HTTP/1.1\r\n')
  // `toString` decodes UTF-8, so this match proves that the name travelled as UTF-8 bytes.
  expect(received).toContain('User-Agent: مشغل\r\n')
})

test('a public request is not led into this home, neither by a redirect nor over a kept connection', async () => {
  const { port, requests } = await serveForTest(({ url }, response) => {
    if (url === '/') response.end('home')
    else response.writeHead(302, { location: '/' }).end()
  })
  const home = `http://localhost:${port}/`
  // Plays a stranger's server without any network: its address is answered here with a redirect to
  // the home server, while other addresses go through the real transport.
  const strangers = withRedirects(async (request) => {
    if (!request.url.startsWith('http://stranger.test')) return httpTransport(request)
    return { status: 302, headers: { location: home }, url: request.url, body: new Blob([]).stream() }
  })
  // Leaves a kept connection to the home server behind, which the following requests must not be
  // able to borrow.
  expect(await readText(await httpTransport({ url: home }), 10)).toBe('home')
  await expect(strangers({ url: 'http://stranger.test/', isPublic: true })).rejects.toThrow('network of this home')
  await expect(strangers({ url: 'http://stranger.test/' })).rejects.toThrow('network of this home')
  // Just the first request has arrived, so both refusals came before anything was sent to the home
  // server.
  expect(requests).toHaveLength(1)
  expect(await readText(await strangers({ url: `${home}elsewhere` }), 10), 'a server at home leads on').toBe('home')
})
