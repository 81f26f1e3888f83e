import type { RequestListener } from 'node:http'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startProvider } from '../../../../tools/provider/provider.ts'
import { configureLogger } from '../../../core/log/logger.ts'
import { UserAgentPresets } from '../../../core/network/request_headers.ts'
import { fixtureSettings } from '../../../core/settings/fixture_settings.ts'
import { settingsStore } from '../../../core/settings/setting.ts'
import { Container } from '../../../core/state/container.ts'
import { NetworkProbe } from '../../../host/network_probe.ts'
import { closedPort, serveForTest } from '../../../platform/node/fixture_server.ts'
import { httpTransport } from '../../../platform/node/http_transport.ts'
import { appDatabase, platform } from '../../../platform/services.ts'
import { runNetworkProbe } from './network_probe.ts'

configureLogger({ print: () => {} })

async function probe(publicAddress: string, host: string, kind = 'xtream') {
  const store = await fixtureSettings()
  const networkProbe = new NetworkProbe(httpTransport, { PROBE_URL: publicAddress })
  const playlists = { selectLivePlaylists: async () => [{ id: 1, kind, host, name: 'Home', userAgent: 'TiviMate' }] }
  const c = new Container()
    .override(settingsStore, () => store)
    .override(platform, () => ({ networkProbe }) as never)
    .override(appDatabase, () => ({ playlists }) as never)
  return runNetworkProbe(c)
}

test('provider and internet are asked at once, and a failure of one doesn’t hide the other', async () => {
  // No server answers before both have been asked.
  const waiting: (() => void)[] = []
  const answerBoth = (status: number): RequestListener => {
    return (_, response) => {
      waiting.push(() => response.writeHead(status).end())
      if (waiting.length === 2) for (const answer of waiting) answer()
    }
  }
  const [provider, internet] = [await serveForTest(answerBoth(404)), await serveForTest(answerBoth(200))]
  expect(await probe(internet.origin, provider.origin)).toEqual([
    {
      provider: { host: `127.0.0.1:${provider.port}`, playlist: 'Home' },
      outcome: { status: 404, elapsedMs: expect.any(Number) },
    },
    { provider: null, outcome: { status: 200, elapsedMs: expect.any(Number) } },
  ])
  const [request] = provider.requests
  expect([request!.method, request!.headers['user-agent']]).toEqual(['HEAD', UserAgentPresets.TiviMate])
  expect(internet.requests[0]!.headers['user-agent']).toBe(UserAgentPresets.VLC)

  const secure = await startProvider({ https: true })
  onTestFinished(() => secure.close())
  const outcomes = await probe(`http://127.0.0.1:${await closedPort()}`, secure.address)
  expect(outcomes.map(({ outcome }) => outcome)).toEqual(['badCertificate', 'unreachable'])
})

test('a server that accepts the connection and says nothing counts as silent after five seconds', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const silent = await serveForTest(() => {})
  // The list of an M3U playlist may lie anywhere: its host isn't asked.
  const results = probe(silent.origin, silent.origin, 'm3u_url')
  await expect.poll(() => silent.requests.length).toBe(1)
  vi.advanceTimersByTime(4900)
  const first = await Promise.race([results, new Promise((resolve) => setImmediate(resolve, 'waiting'))])
  vi.advanceTimersByTime(200)
  expect([first, await results]).toEqual(['waiting', [{ provider: null, outcome: 'noResponse' }]])
})
