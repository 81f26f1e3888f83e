import { AppLogger } from '../log/logger.ts'
import { describeHostRedacted } from '../log/redaction.ts'
import type { HttpClient } from './http.ts'
import type { HostReporter } from './network_health.ts'
import { readJson } from './response_body.ts'

/** A resolver that answers DNS over HTTPS in the JSON form. */
export interface DohEndpoint {
  name: string
  address: string
}

/** Public resolvers, unless the environment names others. The first is reached by number, without a look-up. */
export function dohEndpoints(environment: Readonly<Record<string, string | undefined>>): DohEndpoint[] {
  return [
    { name: 'cloudflare', address: environment.DOH_FIRST_URL || 'https://1.1.1.1/dns-query' },
    { name: 'google', address: environment.DOH_SECOND_URL || 'https://dns.google/resolve' },
  ]
}

/**
 * Makes a probe that asks the resolvers for a name that always exists: true if one answers. Each probe has a new
 * resolver, since an old one might answer from memory.
 */
export function createNetworkRecoveryProbe(
  http: HttpClient,
  environment: Readonly<Record<string, string | undefined>>,
): () => Promise<boolean> {
  return async () => {
    const resolver = new DohResolver(http, dohEndpoints(environment), null)
    return (await resolver.resolve(environment.DOH_PROBE_HOST || 'cloudflare-dns.com')).length > 0
  }
}

const successCacheMs = 60_000
const failureCacheMs = 30_000
const timeoutMs = 5_000

/**
 * Looks up hosts over HTTPS that the system's own look-up can't find, or is kept from finding. It never throws: without
 * an address the list is empty.
 */
export class DohResolver {
  readonly #http: HttpClient
  readonly #endpoints: readonly DohEndpoint[]
  readonly #health: HostReporter | null
  readonly #answers = new Map<string, { addresses: string[]; goodUntil: number }>()

  constructor(http: HttpClient, endpoints: readonly DohEndpoint[], health: HostReporter | null) {
    this.#http = http
    this.#endpoints = endpoints
    this.#health = health
  }

  async resolve(name: string): Promise<string[]> {
    const host = name.trim().toLowerCase()
    if (host === '') return []
    if (isIpv4Literal(host)) return [host]
    const known = this.#answers.get(host)
    if (known && performance.now() <= known.goodUntil) return known.addresses

    let isAnswered = false
    for (const endpoint of this.#endpoints) {
      const addresses = await this.#query(endpoint, host)
      isAnswered ||= addresses !== null
      if (!addresses?.length) continue
      this.#answers.set(host, { addresses, goodUntil: performance.now() + successCacheMs })
      AppLogger.info(`DoH: ${host} → ${addresses.length} record(s) via ${endpoint.name}`)
      await this.#health?.reportHostSuccess(host)
      return addresses
    }
    AppLogger.warn(`DoH: all endpoints failed for ${describeHostRedacted(host)} (cached ${failureCacheMs / 1000}s)`)
    this.#answers.set(host, { addresses: [], goodUntil: performance.now() + failureCacheMs })
    // An answer without an address still shows that the network works.
    if (isAnswered) await this.#health?.reportHostSuccess(host)
    else await this.#health?.reportHostFailure(host, 'dnsFailure')
    return []
  }

  /** The host's addresses, or null if the endpoint gave no usable answer. */
  async #query({ name, address }: DohEndpoint, host: string): Promise<string[] | null> {
    try {
      const url = new URL(address)
      url.searchParams.set('name', host)
      url.searchParams.set('type', 'A')
      const response = await this.#http({
        url: url.href,
        headers: { 'User-Agent': 'qorvane-doh/1.0', Accept: 'application/dns-json' },
        connectTimeoutMs: timeoutMs,
        receiveTimeoutMs: timeoutMs,
        maxRedirects: 0,
      })
      if (response.status === 200) return parseDohAnswer(await readJson(response, 64 * 1024))
      await response.body.cancel()
    } catch (error) {
      AppLogger.warn(`DoH: ${name} query failed for ${describeHostRedacted(host)} — ${String(error)}`)
    }
    return null
  }
}

/** The IPv4 addresses in a resolver's answer, or null if the JSON is no such answer. */
function parseDohAnswer(json: unknown): string[] | null {
  const { Status: status, Answer: answer } = (json ?? {}) as { Status?: unknown; Answer?: unknown }
  if (!Number.isInteger(status)) return null
  if (status !== 0 || !Array.isArray(answer)) return []
  return (answer as ({ type?: unknown; data?: unknown } | null)[]).flatMap((record) =>
    record?.type === 1 && typeof record.data === 'string' && isIpv4Literal(record.data) ? [record.data] : [],
  )
}

export function isIpv4Literal(text: string): boolean {
  const parts = text.split('.')
  return parts.length === 4 && parts.every((part) => /^\d{1,3}$/.test(part) && Number(part) <= 255)
}
