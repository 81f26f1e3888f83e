import { Agent as HttpAgent, request as httpRequest, type IncomingMessage } from 'node:http'
import { Agent as HttpsAgent, request as httpsRequest } from 'node:https'
import { pipeline, type Readable } from 'node:stream'
import { createBrotliDecompress, createUnzip } from 'node:zlib'
import { HttpFailure, type HttpClient, type HttpRequest, type HttpResponse } from '../../core/network/http.ts'
import { withRedirects } from '../../core/network/redirects.ts'
import { mergeHeaders } from '../../core/network/request_headers.ts'
import { isPrivate, lookupPublic, PrivateAddressRefused, refusePrivateNumber } from './private_addresses.ts'

/** Sends requests over the network. All other HTTP clients are built on this one. */
export const httpTransport: HttpClient = withRedirects(async (request) => {
  for (;;) {
    if (request.signal?.aborted) throw cancelled()
    try {
      return await exchange(request)
    } catch (error) {
      if (!(error instanceof ConnectionWasStale)) throw failureOf(error, request)
    }
  }
})

/**
 * Thrown when the server closed a kept connection just as it was used again. The request is then sent on another one.
 */
class ConnectionWasStale extends Error {}

const chunkBytes = 256 * 1024
const agentOptions = { keepAlive: true, timeout: 15_000, highWaterMark: chunkBytes }
const agents = { http: new HttpAgent(agentOptions), https: new HttpsAgent(agentOptions) }
// Public requests share no connections with others, since a kept connection may lead into this home.
const publicOptions = { ...agentOptions, lookup: lookupPublic }
const publicAgents = { http: new HttpAgent(publicOptions), https: new HttpsAgent(publicOptions) }

function exchange(request: HttpRequest): Promise<HttpResponse> {
  const { method = 'GET', connectTimeoutMs = 10_000, receiveTimeoutMs = 20_000, signal } = request
  const { answerTimeoutMs = receiveTimeoutMs } = request
  return new Promise((resolve, reject) => {
    const url = new URL(request.url)
    const isSecure = url.protocol === 'https:'
    if (request.isPublic) refusePrivateNumber(url.hostname)
    const { http, https } = request.isPublic ? publicAgents : agents
    // Asks the server not to pack a part of a file, since a part of a packed file can't be unpacked.
    const isPart = Object.keys(request.headers ?? {}).some((name) => name.toLowerCase() === 'range')
    const headers = mergeHeaders({ 'Accept-Encoding': isPart ? 'identity' : 'gzip, br' }, request.headers)
    const sending = (isSecure ? httpsRequest : httpRequest)(url, {
      method,
      headers: Object.fromEntries(Object.entries(headers).map(([name, value]) => [name, headerBytes(value)])),
      agent: isSecure ? https : http,
      // Providers' panels send headers that a strict parser refuses.
      insecureHTTPParser: true,
      maxHeaderSize: 64 * 1024,
    })

    let response: IncomingMessage | undefined
    const stop = (failure: HttpFailure) => (response ?? sending).destroy(failure)
    let timer = setTimeout(
      () => stop(new HttpFailure('connectTimeout', `no connection within ${connectTimeoutMs} ms`)),
      connectTimeoutMs,
    )
    const connected = () => {
      clearTimeout(timer)
      timer = setTimeout(() => stop(silence(answerTimeoutMs)), answerTimeoutMs)
    }
    const abort = () => stop(cancelled())
    signal?.addEventListener('abort', abort)

    sending.once('socket', (socket) => {
      if (sending.reusedSocket) connected()
      else socket.once(isSecure ? 'secureConnect' : 'connect', connected)
    })
    sending.once('response', (arrived) => {
      clearTimeout(timer)
      response = arrived
      const { remoteAddress = '', remoteFamily } = arrived.socket
      const body = bodyOf(arrived, receiveTimeoutMs, (error) => failureOf(error, request))
      resolve({
        status: arrived.statusCode!,
        statusText: arrived.statusMessage,
        headers: headersOf(arrived),
        url: url.href,
        ...(isPrivate(remoteAddress) && {
          homeAddress: remoteFamily === 'IPv6' ? `[${remoteAddress.replace(/%.*/, '')}]` : remoteAddress,
        }),
        body,
      })
    })
    sending.on('error', (error: NodeJS.ErrnoException) => {
      const isStale = sending.reusedSocket && !response && (error.code === 'ECONNRESET' || error.code === 'EPIPE')
      reject(isStale && (method === 'GET' || method === 'HEAD') ? new ConnectionWasStale() : error)
    })
    sending.once('close', () => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', abort)
      // Ends the wait when a server switches to another protocol, which causes neither an answer nor an error.
      reject(new HttpFailure('connectionError', 'the connection ended without an answer'))
    })
    sending.end(request.body)
  })
}

/** The unpacked body, read from the server only as fast as the receiver asks for it. */
function bodyOf(
  response: IncomingMessage,
  receiveTimeoutMs: number,
  describe: (error: unknown) => HttpFailure,
): ReadableStream<Uint8Array> {
  let timer: NodeJS.Timeout | undefined
  let wake = () => {}
  let isOver = false
  let failure: HttpFailure | null = null

  const unpacker = unpackerFor(response)
  let source: Readable = response
  let isEmpty = false
  if (unpacker) {
    isEmpty = true
    response.on('data', () => {
      // The time limit is for bytes from the server: the unpacker may need many of them before it gives any.
      timer?.refresh()
      isEmpty = false
    })
    source = pipeline(response, unpacker, () => {})
  }
  source
    .on('readable', () => wake())
    .on('end', () => {
      isOver = true
      wake()
    })
    .on('error', (error) => {
      // An answer without a body may still name a packing. The unpacker fails then, but nothing is missing.
      if (isEmpty && response.complete) isOver = true
      else failure = describe(error)
      wake()
    })

  return new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        for (;;) {
          const chunk = source.read() as Buffer<ArrayBuffer> | null
          if (chunk) return controller.enqueue(chunk)
          if (failure) throw failure
          if (isOver) return controller.close()
          timer = setTimeout(() => response.destroy(silence(receiveTimeoutMs)), receiveTimeoutMs)
          await new Promise<void>((resolve) => (wake = resolve))
          clearTimeout(timer)
        }
      },
      cancel() {
        // When all of a short answer has arrived, reading it to the end keeps the connection for other requests.
        if (response.complete && source === response) response.resume()
        else response.destroy()
      },
    },
    { highWaterMark: 0 },
  )
}

function unpackerFor(response: IncomingMessage) {
  switch (packingOf(response)) {
    case 'gzip':
    case 'x-gzip':
    case 'deflate':
      return createUnzip({ chunkSize: chunkBytes })
    case 'br':
      return createBrotliDecompress({ chunkSize: chunkBytes })
    default:
      return null
  }
}

const packingOf = ({ headers }: IncomingMessage) => headers['content-encoding']?.trim().toLowerCase() ?? ''

function headersOf(response: IncomingMessage): Record<string, string> {
  const headers = Object.fromEntries(Object.entries(response.headers).map(([name, value]) => [name, String(value)]))
  // This is the length of the packed body, but callers read the unpacked one.
  if (packingOf(response) !== '') delete headers['content-length']
  return headers
}

/**
 * Prepares a header's value for Node, which refuses letters beyond Latin-1. A name typed in Arabic is sent as UTF-8.
 */
function headerBytes(value: string): string {
  return /[^\0-\x7f]/.test(value) ? Buffer.from(value).toString('latin1') : value
}

const cancelled = () => new HttpFailure('cancelled', 'cancelled')
const silence = (ms: number) => new HttpFailure('receiveTimeout', `nothing heard for ${ms} ms`)

function failureOf(error: unknown, { url }: HttpRequest): HttpFailure {
  if (error instanceof HttpFailure) return error
  const { code = '', message } = error as NodeJS.ErrnoException
  // Some networks answer a provider's name with an address in this home. After a `connectionError`, the host lookup
  // tries to find the right one.
  if (error instanceof PrivateAddressRefused && error.isName) return new HttpFailure('connectionError', message, error)
  if (/^(?:ENOTFOUND|EAI_)/.test(code)) {
    return new HttpFailure('connectionError', `failed host lookup: ${URL.parse(url)?.hostname}`, error)
  }
  if (code === 'ETIMEDOUT') return new HttpFailure('connectTimeout', message, error)
  if (/CERT|SELF_SIGNED|UNABLE_TO_/.test(code)) return new HttpFailure('badCertificate', message, error)
  if (/^(?:EPROTO$|ERR_SSL_|ERR_TLS_)/.test(code)) return new HttpFailure('tlsError', message, error)
  // A malformed answer (`HPE_…`) counts as a broken connection: the next request may work.
  if (/^(?:E[A-Z]+$|HPE_)/.test(code)) return new HttpFailure('connectionError', message, error)
  return new HttpFailure('unknown', message, error)
}
