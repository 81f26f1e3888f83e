import { sendableError } from '../errors/error_data.ts'

/** What the program asks of an HTTP client. Requests leave from the host and its workers, never from the page. */
export interface HttpRequest {
  readonly url: string
  readonly method?: 'GET' | 'HEAD' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  readonly headers?: Readonly<Record<string, string>>
  readonly body?: string | Uint8Array
  /** By default 10 seconds, or what the user has set where the client is a provider's. */
  readonly connectTimeoutMs?: number
  /** The longest silence while the answer arrives, not its whole duration. By default 20 seconds, or what the user has set. */
  readonly receiveTimeoutMs?: number
  /** The longest wait for the answer to begin, once there is a connection. By default the same. */
  readonly answerTimeoutMs?: number
  /** By default 5. 0 gives the redirect itself as the answer. */
  readonly maxRedirects?: number
  /**
   * Refuses whatever leads into this home's own network, redirects too: for addresses that a stranger may have chosen. What
   * an answer from elsewhere redirects to is public by itself.
   */
  readonly isPublic?: boolean
  readonly signal?: AbortSignal
}

/** Any answer with a status, also 404 or 503: callers look at the status themselves. */
export interface HttpResponse {
  readonly status: number
  /** The server's own words for it, where the client tells them. */
  readonly statusText?: string
  /** Names in lower case. */
  readonly headers: Readonly<Record<string, string>>
  /** Where it came from in the end. */
  readonly url: string
  /** The machine that answered, as in a URL, if it is in this home's own network: what it names may be there too. */
  readonly homeAddress?: string
  /** Unpacked. Must be read to its end or cancelled, or the connection stays open. */
  readonly body: ReadableStream<Uint8Array>
}

export type HttpClient = (request: HttpRequest) => Promise<HttpResponse>

export const httpFailureKinds = [
  'connectTimeout',
  'sendTimeout',
  'receiveTimeout',
  'badCertificate',
  'tlsError',
  'connectionError',
  'cancelled',
  'unknown',
] as const
export type HttpFailureKind = (typeof httpFailureKinds)[number]

/** No answer, or one that broke off. */
export class HttpFailure extends Error {
  static {
    sendableError('HttpFailure', this)
  }
  readonly kind: HttpFailureKind

  constructor(kind: HttpFailureKind, message: string, cause?: unknown) {
    super(message, { cause })
    this.kind = kind
  }

  /** The system's own code for it, such as "ECONNREFUSED". */
  get code(): string {
    return String((this.cause as { code?: unknown } | undefined)?.code ?? '')
  }

  /** Nobody knows the host's name. */
  get isLookup(): boolean {
    return /^(?:ENOTFOUND|EAI_)/.test(this.code)
  }
}
