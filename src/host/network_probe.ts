import type { HttpClient } from '../core/network/http.ts'
import { defaultUserAgent, type Headers } from '../core/network/request_headers.ts'
import type { NetworkProbeService } from '../platform/contracts.ts'

const patienceMs = 5000

export class NetworkProbe implements NetworkProbeService {
  readonly #http: HttpClient
  readonly #publicAddress: string

  constructor(http: HttpClient, environment: Readonly<Record<string, string | undefined>>) {
    this.#http = http
    this.#publicAddress = environment.PROBE_URL || 'https://www.cloudflare.com/cdn-cgi/trace'
  }

  async reach(url: string, headers: Headers) {
    const startedAt = performance.now()
    const { status, body } = await this.#http({
      url,
      method: 'HEAD',
      headers,
      connectTimeoutMs: patienceMs,
      receiveTimeoutMs: patienceMs,
      maxRedirects: 3,
    })
    const elapsedMs = performance.now() - startedAt
    await body.cancel()
    return { status, elapsedMs }
  }

  reachInternet() {
    return this.reach(this.#publicAddress, { 'User-Agent': defaultUserAgent })
  }
}
