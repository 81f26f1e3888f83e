import { once } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { HttpClient } from '../../core/network/http.ts'
import type { MediaFailure } from '../../platform/contracts.ts'
import { refuse } from '../loopback.ts'
import { isHlsPlaylist, readPlaylist, rewritePlaylist } from './hls_playlist.ts'
import { peek } from './peek.ts'
import { mediaFailure } from './stream_failure.ts'

/**
 * Fetches all that one stream consists of for a player of its own mind. By itself libmpv tells of a refused login only
 * that it "failed to open", and it would send headers that are meant for one host to all others too.
 */
export class StreamRelay {
  /** What went wrong, until something works again. */
  failure: MediaFailure | null = null
  readonly #client: HttpClient
  readonly #address: string
  readonly #ownAddress: string

  /** libmpv finds us at `ownAddress`. */
  constructor(client: HttpClient, address: string, ownAddress: string) {
    this.#client = client
    this.#address = address
    this.#ownAddress = ownAddress
  }

  /** What libmpv opens. */
  get address(): string {
    return this.#lead(this.#address)
  }

  async answer({ headers, url = '' }: IncomingMessage, response: ServerResponse) {
    const closed = new AbortController()
    response.once('close', () => closed.abort())
    const path = url.slice(new URL(this.#ownAddress).pathname.length)
    // It asks for the rest of everything, and providers answer oddly.
    const range = headers.range === 'bytes=0-' ? undefined : headers.range
    try {
      await this.#pass(path.replace('/', '://'), range, response, closed.signal)
    } catch (error) {
      if (closed.signal.aborted) return
      this.failure = mediaFailure(error)
      if (response.headersSent) response.destroy()
      else refuse(response, this.failure.httpStatus ?? 502)
    }
  }

  async #pass(url: string, range: string | undefined, response: ServerResponse, signal: AbortSignal) {
    const { start, answer } = await peek(await this.#client({ url, headers: range ? { Range: range } : {}, signal }))
    if (isHlsPlaylist(start.toString())) {
      const playlist = await readPlaylist(answer)
      response.writeHead(200, { 'Content-Type': 'application/vnd.apple.mpegurl' })
      response.end(rewritePlaylist(playlist, answer.url, (address) => this.#lead(address)))
      return
    }
    this.failure = null
    const { 'content-type': type, 'content-length': length, 'content-range': part } = answer.headers
    const { 'accept-ranges': ranges } = answer.headers
    response.writeHead(answer.status, {
      ...(type && { 'Content-Type': type }),
      // Some live streams claim a length beyond all bounds.
      ...(Number(length) < 2 ** 50 && { 'Content-Length': length }),
      // libmpv leaps about in a film only where the provider can follow.
      ...(ranges && { 'Accept-Ranges': ranges }),
      ...(part && { 'Content-Range': part }),
    })
    for await (const chunk of answer.body) {
      if (!response.write(chunk)) await once(response, 'drain', { signal })
    }
    response.end()
  }

  /** The address as a path of ours: names relative to it stay right. */
  #lead(address: string): string {
    return this.#ownAddress + address.replace('://', '/')
  }
}
