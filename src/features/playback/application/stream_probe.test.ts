import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { startProvider, type SampleProvider } from '../../../../tools/provider/provider.ts'
import { fixturePlayers, isLibmpvMissing } from '../../../host/mpv/fixture_players.ts'
import { serveForTest } from '../../../platform/node/fixture_server.ts'
import { fixtureRuntime } from '../../../platform/node/fixture_runtime.ts'
import { StreamProbes } from './stream_probe.ts'
import { buildStreamTestReport } from './stream_test_report.ts'

let provider: SampleProvider
let players: Awaited<ReturnType<typeof fixturePlayers>>
let runtime: Awaited<ReturnType<typeof fixtureRuntime>>
let probes: StreamProbes

describe.skipIf(isLibmpvMissing())('with libmpv (Debian package libmpv2)', () => {
  beforeAll(async () => {
    provider = await startProvider({ username: 'anna', password: 'secret42' })
    players = await fixturePlayers()
    runtime = await fixtureRuntime()
    Object.assign(runtime.platform, {
      mpv: players.mpv,
      media: { port: async () => players.mediaPort },
      hostLookup: { resolveStreamHost: async (address: string, headers: object) => ({ address, headers }) },
    })
    probes = new StreamProbes(runtime)
  })
  afterAll(async () => {
    await players[Symbol.asyncDispose]()
    await runtime[Symbol.asyncDispose]()
    await provider.close()
  })

  const playlist = () => ({
    host: provider.address,
    username: 'anna',
    password: 'secret42',
    m3uUrl: null,
    userAgent: 'Kodi',
    customHeaders: { Cookie: 'session=4711' },
  })
  const channel = (path: string) => ({
    playlistId: 1,
    name: 'Channel',
    providerStreamId: '1',
    streamUrl: provider.address + path,
    customHeaders: {},
  })
  const reportOn = async (path: string) => {
    const { report, guideEntryCount } = await probes.runStreamProbe(playlist(), channel(path))
    return buildStreamTestReport(report, guideEntryCount, 'en')
  }

  test('the report names what a channel sends, and no login', async () => {
    provider.faults.set('redirected', { times: 1 })
    const report = await reportOn('/live/anna/secret42/4.ts')
    provider.faults.clear()
    expect(report).toMatch(/^Status {6}: 200 OK$/m)
    expect(report).toMatch(/^ {2}1\. → http:\S+\/live\/<redacted>\/<redacted>\/4\.ts \(302\)$/m)
    expect(report).toMatch(/^EPG entries : 0$/m)
    expect(report).toMatch(/^ {2}Resolution: 1280×720\n {2}Video codec: H.265 \(HEVC\)\n {2}Audio codec: AAC$/m)
    expect(report).toMatch(/^ {2}Video bitrate: \d+ kbps\n {2}Audio bitrate: \d+ kbps\n {2}FPS: 25$/m)
    expect(report).toMatch(/^ {2}Cookie: <redacted>$/m)
    expect(report).not.toMatch(/anna|secret42|4711/)
    await expect.poll(() => provider.openStreams).toBe(0)
  })

  test('a radio channel plays without a picture', async () => {
    provider.faults.set('soundOnly')
    const report = await reportOn('/live/anna/secret42/3.ts')
    provider.faults.clear()
    expect(report).toMatch(/^ {2}Video codec: —\n {2}Audio codec: AAC$/m)
    expect(report).toMatch(/^ {2}Audio bitrate: \d+ kbps$/m)
  })

  test('a host that a stream is redirected to gets no login', async () => {
    const { origin, port, requests } = await serveForTest(({ url }, response) => {
      if (url === '/own') response.writeHead(302, { Location: `http://localhost:${port}/other` }).end()
      else response.end('no stream')
    })
    await probes.runStreamProbe(playlist(), { ...channel(''), streamUrl: `${origin}/own` })
    const logins = requests.map(({ method, url, headers }) => [method, url, headers.cookie, headers['user-agent']])
    expect(logins.slice(0, 3)).toEqual([
      ['HEAD', '/own', 'session=4711', 'Kodi'],
      ['HEAD', '/other', undefined, 'Kodi'],
      ['GET', '/other', undefined, 'Kodi'],
    ])
  })

  test('a test that is given up closes its channel, and the next test runs', async () => {
    const { origin, requests } = await serveForTest(({ method }, response) => {
      if (method === 'HEAD') response.end()
      else response.flushHeaders()
    })
    const leaving = new AbortController()
    const left = probes.runStreamProbe(playlist(), { ...channel(''), streamUrl: `${origin}/silent` }, leaving.signal)
    await expect.poll(() => requests.some(({ method }) => method === 'GET')).toBe(true)
    leaving.abort()
    expect(await reportOn('/live/anna/secret42/3.ts')).toMatch(/^ {2}Resolution: /m)
    await left
  })

  test('what goes wrong is said in its own words', async () => {
    provider.faults.set('notFound', { only: '/1.ts' })
    const missing = await reportOn('/live/anna/secret42/1.ts')
    expect(missing).toMatch(/^Status {6}: 404 Not Found$/m)
    expect(missing).toMatch(/^Playback: Server answered, but the stream would not play: .*404/m)
    provider.faults.clear()

    const [, second] = await Promise.all([reportOn('/live/anna/secret42/1.ts'), reportOn('/live/anna/secret42/3.ts')])
    expect(second).toMatch(/^Playback: .*Another stream test is already running\.$/m)

    for (const [streamUrl, error] of [
      ['http://127.0.0.1:9/live/anna/secret42/1.ts', 'Cannot reach host (refused, no route, or DNS failure).'],
      ['rtmp://127.0.0.1/live', 'Unsupported address: only http and https streams can be tested.'],
    ] as const) {
      const { report } = await probes.runStreamProbe(playlist(), { ...channel(''), streamUrl })
      expect(report.error?.message).toContain(error)
      expect(report.playbackError).toBeNull()
    }
  })
})
