import { HttpFailure, type HttpFailureKind, type HttpResponse } from '../../core/network/http.ts'
import type { MediaFailure, MediaFailureKind } from '../../platform/contracts.ts'
import { hasPackets } from '../../core/network/transport_packets.ts'
import { isHlsList } from '../../core/network/hls_list.ts'
import { peek, type PeekedAnswer } from './peek.ts'

/** A provider that refuses a stream, or sends something else. */
export class StreamRefused extends Error {
  readonly kind: MediaFailureKind
  readonly httpStatus: number | null
  /** It says clearly that the account is the matter, and not one stream too many. */
  readonly isPlain: boolean
  readonly mayPass: boolean

  constructor(
    kind: MediaFailureKind,
    message: string,
    httpStatus: number | null = null,
    { isPlain = false, mayPass = false } = {},
  ) {
    super(message)
    this.kind = kind
    this.httpStatus = httpStatus
    this.isPlain = isPlain
    this.mayPass = mayPass
  }
}

export function mediaFailure(error: unknown): MediaFailure {
  if (error instanceof StreamRefused) {
    const { kind, message, httpStatus, mayPass } = error
    return { kind, message, httpStatus, mayPass }
  }
  if (!(error instanceof HttpFailure)) {
    const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT'
    return {
      kind: isMissing ? 'gone' : 'network',
      message: isMissing ? 'no such file' : String(error),
      httpStatus: null,
      mayPass: false,
    }
  }
  const { code } = (error.cause ?? {}) as NodeJS.ErrnoException
  const message =
    code === 'ECONNREFUSED' ? 'connection refused' : code === 'ENOTFOUND' ? 'host not found' : words[error.kind]
  return { kind: 'network', message, httpStatus: null, mayPass: false }
}

/** Fails unless the answer is one that holds a stream, or a part of it that may be any text. */
export async function expectStream(response: HttpResponse, isWhole: boolean): Promise<PeekedAnswer> {
  const { status } = response
  if (status !== 200 && status !== 206) {
    const text = await beginningOf(response)
    const isPlain = status === 401 || accountTrouble.test(text)
    throw new StreamRefused(refusalKind(status, text), `the provider answered HTTP ${status}`, status, { isPlain })
  }
  const { start, answer } = await peek(response)
  if (!isWhole || status === 206 || !isRefusingText(start)) return { start, answer }
  await answer.body.cancel()
  throw new StreamRefused(refusalKind(200, start.toString()), 'the provider sent a text in place of the stream')
}

/** Declared types are often wrong. */
function isRefusingText(start: Buffer): boolean {
  const isText = start.length > 0 && start.every((byte) => byte >= 9 && byte < 0xff) && !hasPackets(start)
  return isText && !isHlsList(start.toString()) && !start.includes('<MPD')
}

/** Some providers refuse with a text, whatever the status says. */
export function refusalKind(status: number, text: string): MediaFailureKind {
  // 458 is no official status: providers have made it up for this.
  if (status === 458 || connectionLimit.test(text)) return 'concurrent'
  if (status === 401 || status === 403) return 'auth'
  if (status === 404 || status === 410) return 'gone'
  return status >= 500 ? 'network' : 'refused'
}

const accountTrouble = /\b(?:account|subscription|user)\W+(?:\w+\W+){0,2}(?:expired|disabled|banned|blocked|suspended)/i

const connectionLimit =
  /max(?:imum)?\W+(?:\w+\W+){0,3}(?:connections?|streams?)|too many (?:\w+ )?(?:connections?|streams?|users)|(?:connections?|streams?) limit|concurrent/i

// The connection's health is told by these words too.
const words: Record<HttpFailureKind, string> = {
  connectTimeout: 'connection timed out',
  sendTimeout: 'connection timed out',
  receiveTimeout: 'the stream timed out',
  badCertificate: 'TLS: the certificate is not valid',
  tlsError: 'TLS handshake failed',
  connectionError: 'the connection broke',
  cancelled: 'cancelled',
  unknown: 'the network failed',
}

async function beginningOf({ body }: HttpResponse): Promise<string> {
  const reader = body.getReader()
  try {
    const { value } = await reader.read()
    return Buffer.from(value ?? []).toString('utf8', 0, 2000)
  } catch {
    return '' // the status says enough
  } finally {
    await reader.cancel().catch(() => {})
  }
}
