/*
 * Fetches a picture over HTTP and throws when the server gives nothing that can be shown. A
 * download waits for a turn at its host. The request made in that turn first looks for a recent
 * failure, then resolves the host, sends, and checks status, bytes, pixels and type. The error it
 * throws decides whether the host is deferred and asked again, or the failure is remembered.
 * Turns, failures and host lookups belong to the instance, so its downloads influence one another.
 */
import { sendableError } from '../../core/errors/error_data.ts'
import { HttpFailure, type HttpClient } from '../../core/network/http.ts'
import type { ImageKind, PictureSource } from '../../core/network/images.ts'
import { failureKindOf, type HostReporter } from '../../core/network/network_health.ts'
import { defaultUserAgent } from '../../core/network/request_headers.ts'
import { readBytes, SizeLimitExceeded } from '../../core/network/response_body.ts'
import { resolveStreamHost } from '../../core/network/stream_host.ts'
import { isPrivateHost, PrivateAddressRefused } from '../../platform/node/private_addresses.ts'
import { systemResolvesHost } from '../host_lookup.ts'
import { imageType, isTooLarge, isWhole } from './image_type.ts'
import { Turns } from './turns.ts'

const maxBytes: Record<ImageKind, number> = { logo: 2 * 1024 * 1024, art: 10 * 1024 * 1024 }
const fetchLimitMs = 30_000
/** How long an address that has failed, or a host that can't be reached, isn't asked again. */
const failureMs = 60_000

/** The host answered, but with nothing that we show. */
export class ImageRefused extends Error {
  static {
    sendableError('ImageRefused', this)
  }
  /**
   * The status that `imageRoute` passes on to the page. `#request` keeps it at 400 or above: 413
   * for too large, 415 for no picture, 502 for an answer such as 304.
   */
  readonly status: number

  constructor(status: number, message: string) {
    super(message)
    this.status = status
  }
}

export interface WantedPicture extends PictureSource {
  readonly kind: ImageKind
  readonly address: string
}

/**
 * Names a fetch. The user agent belongs to it, since a server may refuse only some. So does the kind, since a picture
 * that is too large for a logo may be shown as a poster.
 */
export const fetchKey = ({ kind, address, userAgent }: WantedPicture) => [kind, address, userAgent].join(' ')

/** Downloads pictures from the internet: few at once, and none that has just failed. */
export class ImageDownloads {
  readonly #http: HttpClient
  readonly #resolve: (host: string) => Promise<string[]>
  readonly #health: HostReporter
  readonly #turns = new Turns()
  readonly #findsHost = keptAnswers(systemResolvesHost)
  /** What has failed lately, by `fetchKey` or host. */
  readonly #failures = new Map<string, { error: unknown; until: number }>()

  constructor(http: HttpClient, resolve: (host: string) => Promise<string[]>, health: HostReporter) {
    this.#http = http
    this.#resolve = resolve
    this.#health = health
  }

  /** Downloads a picture when its turn comes. Urgent ones come first. */
  async download(wanted: WantedPicture, isUrgent: boolean, signal: AbortSignal): Promise<Buffer> {
    const { address } = wanted
    const { host } = new URL(address)
    for (let attempt = 0; ; attempt++) {
      try {
        return await this.#turns.run(host, isUrgent, signal, () => this.#request(wanted, signal))
      } catch (error) {
        const isRefused = error instanceof ImageRefused
        // Deferring takes all of the host's places for two seconds, so the next attempt waits in
        // the queue. Attempts 0 to 2 go round again, and the fourth 429 is thrown. It isn't
        // remembered, nor is a status from 500 up, whereas a 404 is.
        if (isRefused && error.status === 429) {
          this.#turns.deferHost(host)
          if (attempt < 3) continue
        } else if (isRefused && error.status < 500) this.#remember(fetchKey(wanted), error)
        else if (error instanceof HttpFailure && error.kind === 'connectTimeout') this.#remember(host, error)
        throw error
      }
    }
  }

  async #request(wanted: WantedPicture, signal: AbortSignal): Promise<Buffer> {
    const { kind, address, server, userAgent } = wanted
    const { host, hostname } = new URL(address)
    // Looked up within the turn, not before it, so requests that queued while another one failed
    // end here without asking the server.
    for (const key of [fetchKey(wanted), host]) {
      const failure = this.#failures.get(key)
      if (failure && performance.now() < failure.until) throw failure.error
    }
    const limit = AbortSignal.timeout(fetchLimitMs)
    const headers = { 'User-Agent': userAgent ?? defaultUserAgent }
    const target = await resolveStreamHost(address, headers, this.#resolve, this.#findsHost)
    const serverHost = URL.parse(server ?? '')?.hostname
    let response
    try {
      response = await this.#http({
        url: target.address,
        headers: target.headers,
        connectTimeoutMs: fetchLimitMs,
        receiveTimeoutMs: fetchLimitMs,
        isPublic: !serverHost || !isPrivateHost(serverHost),
        signal: AbortSignal.any([signal, limit]),
      })
    } catch (error) {
      // Neither an abort by the caller nor a refused private address says anything about the
      // host's health.
      const isRefused = (error as Error).cause instanceof PrivateAddressRefused
      if (!signal.aborted && !isRefused) {
        const kindOfFailure = limit.aborted ? 'connectTimeout' : failureKindOf(error as HttpFailure)
        await this.#health.reportHostFailure(hostname, kindOfFailure)
      }
      throw error
    }
    // Even a 404 proves that the host can be reached, so this comes before the status check.
    await this.#health.reportHostSuccess(hostname)
    const { status } = response
    if (status < 200 || status > 299) {
      await response.body.cancel()
      throw new ImageRefused(status < 400 ? 502 : status, `HTTP ${status}`)
    }
    try {
      // `Buffer.from` shares the memory and takes the whole of it, which is right only while the
      // bytes fill their buffer.
      const picture = Buffer.from((await readBytes(response, maxBytes[kind])).buffer)
      if (isTooLarge(picture)) throw new ImageRefused(413, 'too many pixels')
      if (imageType(picture) && isWhole(picture)) return picture
    } catch (error) {
      if (!(error instanceof SizeLimitExceeded)) throw error
      throw new ImageRefused(413, error.message)
    }
    throw new ImageRefused(415, 'no picture')
  }

  #remember(key: string, error: Error) {
    // A remembered error that `#request` throws again comes back here through `download`. Without
    // this check it would move the deadline each time, and a picture asked for every few seconds
    // would stay refused.
    if (performance.now() < (this.#failures.get(key)?.until ?? 0)) return
    // Outdated entries aren't removed one by one, so this is what bounds the map.
    if (this.#failures.size >= 5000) this.#failures.clear()
    this.#failures.set(key, { error, until: performance.now() + failureMs })
  }
}

/** Keeps the answer about each host for five minutes. */
function keptAnswers(ask: (host: string) => Promise<boolean>) {
  // Holds promises, so callers who ask during a lookup share it. The five minutes count from the
  // question, not from the answer.
  const answers = new Map<string, { answer: Promise<boolean>; until: number }>()
  return (host: string): Promise<boolean> => {
    const known = answers.get(host)
    if (known && performance.now() < known.until) return known.answer
    const answer = ask(host)
    answers.set(host, { answer, until: performance.now() + 5 * 60_000 })
    return answer
  }
}
