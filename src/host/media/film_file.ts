import { once } from 'node:events'
import { createReadStream } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { HttpFailure, type HttpClient, type HttpResponse } from '../../core/network/http.ts'
import { isFromConverter } from './ffmpeg.ts'

/** A film or recording that can be read from any place. */
export interface FilmFile {
  readonly size: number
  /** Whether the provider ignores range requests. Then everything before a place has to be read first. */
  readonly isSequential?: boolean
  /** How long readers have waited for the provider. */
  readonly waitedMs: number
  /** Whether reading can begin at this place at once. */
  canBeginAt?(at: number): Promise<boolean>
  read(from: number, signal: AbortSignal): AsyncIterable<Uint8Array>
}

export function localFile(path: string, size: number): FilmFile {
  return { size, waitedMs: 0, read: (start, signal) => createReadStream(path, { start, signal }) }
}

/** The length of a file in bytes, or `Infinity` for a stream. Some live streams claim a length that no file has. */
export function lengthOf({ headers }: HttpResponse): number {
  const [, whole] = /^bytes 0-\d+\/(\d+)$/.exec(headers['content-range'] ?? '') ?? []
  const length = Number(whole ?? headers['content-length'])
  return length > 0 && length < 2 ** 50 ? length : Infinity
}

/** Answers with the part of the film that is asked for. */
export async function sendFilm(
  file: FilmFile,
  request: IncomingMessage,
  response: ServerResponse,
  signal: AbortSignal,
) {
  const { size } = file
  const [, from = '', to = ''] = /^bytes=(\d+)-(\d*)$/.exec(request.headers.range ?? '') ?? []
  const start = Number(from)
  const end = Math.min(to === '' ? Infinity : Number(to), size - 1)
  if (start > end) return void response.writeHead(416, { 'Content-Range': `bytes */${size}` }).end()
  // Refuses a film's end if gigabytes before it would have to be read first. ffmpeg asks for it, but can do without.
  if (isFromConverter(request) && start > 0 && file.canBeginAt && !(await file.canBeginAt(start))) {
    return void response.writeHead(416, { 'Content-Range': `bytes */${size}` }).end()
  }
  const hasRanges = size !== Infinity && (!file.isSequential || start > 0)
  response.writeHead(from !== '' && hasRanges ? 206 : 200, {
    'Content-Type': 'application/octet-stream',
    ...(size !== Infinity && { 'Content-Length': end + 1 - start }),
    ...(hasRanges && { 'Accept-Ranges': 'bytes' }),
    ...(hasRanges && from !== '' && { 'Content-Range': `bytes ${start}-${end}/${size}` }),
  })
  let left = end + 1 - start
  for await (const chunk of file.read(start, signal)) {
    if (!response.write(chunk.subarray(0, left))) await once(response, 'drain', { signal })
    left -= chunk.length
    if (left <= 0) break
  }
  response.end()
}

interface Connection {
  /** Where in the film the answer's next byte stands. */
  at: number
  readonly body: ReadableStreamDefaultReader<Uint8Array>
  readonly part: { readonly from: number; to: number; readonly chunks: Uint8Array[] }
  isAwaited: boolean
  /** The next piece, while somebody waits for it. */
  next: Promise<Uint8Array | undefined> | null
}

/** How much of a film is kept in memory: first ffmpeg and then the player read its beginning and end. */
const mostKeptBytes = 12 * 1024 * 1024
/** How much of a film's end is kept in any case. Many films have their index there, which is read for each jump. */
const mostKeptEndBytes = 8 * 1024 * 1024
/** The longest jump ahead that reading on reaches sooner than a new request. */
const mostSkippedBytes = 512 * 1024

/**
 * A film at the provider, read over one connection at a time. Reading from another place ends the old request. A reader
 * that goes on where the last one stopped takes over its connection.
 */
export class RemoteFile implements FilmFile {
  readonly size: number
  isSequential: boolean
  waitedMs = 0
  readonly #address: string
  readonly #client: HttpClient
  readonly #parts: Connection['part'][] = []
  #keptBytes = 0
  #stopping: AbortController
  #connection: Connection | null = null

  /** `answer` is the provider's answer to a request for the whole film. `stopping` ends that request. */
  constructor(
    client: HttpClient,
    address: string,
    size: number,
    answer: HttpResponse,
    stopping: AbortController,
    isSequential = size === Infinity,
  ) {
    this.isSequential = isSequential
    this.#client = client
    this.#address = address
    this.#stopping = stopping
    this.size = size
    this.#take(answer, 0)
  }

  async canBeginAt(at: number): Promise<boolean> {
    if (this.isSequential || this.#keptFrom(at) || this.#isAhead(this.#connection, at)) return !this.isSequential
    try {
      await this.#connect(at)
    } catch (error) {
      // Ignores a failed connection here, since `read` tries once more.
      if (!(error instanceof HttpFailure) || error.kind === 'cancelled') throw error
    }
    return !this.isSequential
  }

  async *read(from: number, signal: AbortSignal): AsyncGenerator<Uint8Array> {
    let at = from
    let brokeAt = -1
    while (at < this.size && !signal.aborted) {
      let chunk
      try {
        chunk = this.#keptFrom(at) ?? (await this.#receive(at, signal))
      } catch (error) {
        // Goes on over a new connection if this one broke, as happens after a long pause. A cancelled one isn't
        // replaced, since another reader has ended it.
        const isBroken = error instanceof HttpFailure && error.kind !== 'cancelled'
        if (!isBroken || brokeAt === at) throw error
        brokeAt = at
        continue
      }
      if (!chunk) return
      at += chunk.length
      yield chunk
    }
  }

  #keptFrom(at: number): Uint8Array | null {
    const part = this.#parts.find(({ from, to }) => from <= at && at < to)
    let start = part?.from ?? 0
    for (const chunk of part?.chunks ?? []) {
      if (at < start + chunk.length) return chunk.subarray(at - start)
      start += chunk.length
    }
    return null
  }

  async #receive(at: number, signal: AbortSignal): Promise<Uint8Array | null> {
    const waitsSince = performance.now()
    const open = this.#connection
    const connection = this.#isAhead(open, at) ? open : await this.#connect(at)
    const stopping = this.#stopping
    // Keeps the connection of a sequential file for the next reader: a new one would begin at the film's start again.
    const stop = () => this.isSequential || stopping.abort()
    signal.addEventListener('abort', stop)
    connection.isAwaited = true
    try {
      for (;;) {
        const value = await this.#next(connection)
        if (!value && this.size === Infinity) return null
        if (!value) throw new HttpFailure('connectionError', 'the film broke off')
        const start = connection.at - value.length
        if (connection.at > at) return value.subarray(at - start)
      }
    } catch (error) {
      if (this.#connection === connection) this.#connection = null
      throw error
    } finally {
      this.waitedMs += performance.now() - waitsSince
      connection.isAwaited = false
      signal.removeEventListener('abort', stop)
    }
  }

  #isAhead(open: Connection | null, at: number): open is Connection {
    if (!open || open.at > at) return false
    return this.isSequential || (!open.isAwaited && at - open.at <= mostSkippedBytes)
  }

  /** Reads the next piece for all readers that wait for it, since the one that asked first may have left. */
  #next(connection: Connection): Promise<Uint8Array | undefined> {
    connection.next ??= connection.body
      .read()
      .then(({ value }) => {
        if (value) this.#keep(connection, value)
        return value
      })
      .finally(() => (connection.next = null))
    return connection.next
  }

  async #connect(at: number): Promise<Connection> {
    this.#stopping.abort()
    this.#connection = null
    const stopping = new AbortController()
    this.#stopping = stopping
    const headers = { Range: `bytes=${at}-` }
    const answer = await this.#client({ url: this.#address, headers, signal: stopping.signal })
    // Some providers send the whole film, whatever part they are asked for.
    if (answer.status === 206) return this.#take(answer, at)
    if (at > 0) this.isSequential = true
    // The whole film comes once more, so the kept parts aren't needed.
    if (this.isSequential) this.#parts.length = this.#keptBytes = 0
    return this.#take(answer, 0)
  }

  #take(answer: HttpResponse, at: number): Connection {
    const part = { from: at, to: at, chunks: [] }
    this.#parts.push(part)
    this.#connection = { at, part, body: answer.body.getReader(), isAwaited: false, next: null }
    return this.#connection
  }

  #keep(connection: Connection, chunk: Uint8Array) {
    const { part } = connection
    const isEnd = this.size - part.from <= mostKeptEndBytes
    if (part.to === connection.at && (isEnd || this.#keptBytes < mostKeptBytes)) {
      part.chunks.push(chunk)
      part.to += chunk.length
      if (!isEnd) this.#keptBytes += chunk.length
    }
    connection.at += chunk.length
  }
}
