import { once } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { streamFailureOf, type StreamFailure } from '../../core/errors/stream_failure.ts'
import { isHlsList } from '../../core/network/hls_list.ts'
import { HttpFailure, type HttpClient } from '../../core/network/http.ts'
import { refuse } from '../loopback.ts'
import { lengthOf, RemoteFile, sendFilm } from './film_file.ts'
import { readPlaylist, rewritePlaylist } from './hls_playlist.ts'
import { extensionOf, NamedAddresses } from './named_addresses.ts'
import { peek } from './peek.ts'

/**
 * Fetches one stream with all its parts for players other than our page's, such as libmpv. By itself libmpv would only
 * tell that it "failed to open", and send headers that are meant for one host to all others, too.
 */
export class StreamRelay {
  /** The last failure, or null if a request has worked since. */
  failure: StreamFailure | null = null
  readonly #client: HttpClient
  readonly #address: string
  readonly #ownAddress: string
  readonly #named = new NamedAddresses()
  #film: RemoteFile | null = null

  /** `ownAddress` is where the player reaches this relay. */
  constructor(client: HttpClient, address: string, ownAddress: string) {
    this.#client = client
    this.#address = address
    this.#ownAddress = ownAddress
  }

  /** The address that the player opens. */
  get address(): string {
    return `${this.#ownAddress}stream${extensionOf(this.#address)}`
  }

  async answer(request: IncomingMessage, response: ServerResponse, asked: URL) {
    const closed = new AbortController()
    response.once('close', () => closed.abort())
    const url = this.#addressBehind(asked)
    if (url === null) return refuse(response, 403)
    try {
      if (this.#film && url === this.#address) await sendFilm(this.#film, request, response, closed.signal)
      else await this.#pass(url, request, response, closed.signal)
      this.failure = null
    } catch (error) {
      // When a player jumps in a film, its next request cancels the last one. That is no failure.
      const isReplaced = error instanceof HttpFailure && error.kind === 'cancelled'
      if (closed.signal.aborted) return
      if (!isReplaced) this.failure = streamFailureOf(error, 'network')
      if (response.headersSent) return void response.destroy()
      if (this.failure) response.statusMessage = this.failure.kind
      refuse(response, this.failure?.httpStatus ?? 502)
    }
  }

  async #pass(url: string, request: IncomingMessage, response: ServerResponse, signal: AbortSignal) {
    // Leaves out "bytes=0-", which libmpv sends with every request: some providers answer oddly to that.
    const range = request.headers.range === 'bytes=0-' ? undefined : request.headers.range
    const stopping = new AbortController()
    const stop = () => stopping.abort()
    signal.addEventListener('abort', stop)
    const { start, answer } = await peek(
      await this.#client({ url, headers: range ? { Range: range } : {}, signal: stopping.signal }),
    )
    if (isHlsList(start.toString())) {
      const playlist = await readPlaylist(answer)
      response.writeHead(200, { 'Content-Type': 'application/vnd.apple.mpegurl' })
      response.end(rewritePlaylist(playlist, (address) => this.#named.lead(address)))
      return
    }
    const { 'content-type': type, 'content-range': part, 'accept-ranges': ranges } = answer.headers
    const length = lengthOf(answer)
    // libmpv reads a film at many places if the provider allows that. `RemoteFile` does so over one connection.
    if (url === this.#address && !range && ranges && length !== Infinity) {
      signal.removeEventListener('abort', stop)
      this.#film = new RemoteFile(this.#client, url, length, answer, stopping)
      return sendFilm(this.#film, request, response, signal)
    }
    this.failure = null
    response.writeHead(answer.status, {
      // Leaves out the type of HLS playlists, which some providers declare for everything.
      ...(type && !/mpegurl/i.test(type) && { 'Content-Type': type }),
      ...(length !== Infinity && { 'Content-Length': length }),
      ...(ranges && { 'Accept-Ranges': ranges }),
      ...(part && { 'Content-Range': part }),
    })
    for await (const chunk of answer.body) {
      if (!response.write(chunk)) await once(response, 'drain', { signal })
    }
    response.end()
  }

  #addressBehind({ pathname, search, searchParams }: URL): string | null {
    if (pathname === new URL(this.address).pathname) return this.#address
    const named = searchParams.get('url')
    if (named !== null && this.#named.has(named)) return named
    // The addresses in HLS playlists are replaced by ours. Playlists of other kinds stay as they are, and may name
    // files that lie beside them.
    const name = pathname.slice(new URL(this.#ownAddress).pathname.length)
    const beside = URL.parse(name + search, this.#address)
    return beside?.href.startsWith(new URL('.', this.#address).href) ? beside.href : null
  }
}
