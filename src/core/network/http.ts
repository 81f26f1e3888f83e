import { sendableError } from '../errors/error_data.ts'

/** What the program asks of an HTTP client. Requests leave from the host and its workers, never from the page. */
export interface HttpRequest {
  readonly url: string
  readonly method?: 'GET' | 'HEAD' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  readonly headers?: Readonly<Record<string, string>>
  readonly body?: string | Uint8Array
  /** 10 seconds by default. Clients for providers use the user's setting. */
  readonly connectTimeoutMs?: number
  /**
   * The longest silence while the answer arrives, not its whole duration. 20 seconds by default, or the user's setting.
   */
  readonly receiveTimeoutMs?: number
  /**
   * The longest wait for the answer to begin, once there is a connection. By default the same as `receiveTimeoutMs`.
   */
  readonly answerTimeoutMs?: number
  /** 5 by default. With 0, the redirect itself is the answer. */
  readonly maxRedirects?: number
  /**
   * Refuses addresses in this home's own network, also after redirects. Set it for addresses that a stranger may have
   * chosen. Redirects from the internet into this network are always refused.
   */
  readonly isPublic?: boolean
  readonly signal?: AbortSignal
}

/** Any answer with a status, also 404 or 503: callers look at the status themselves. */
export interface HttpResponse {
  readonly status: number
  /** The server's own words behind the status, if the client passes them on. */
  readonly statusText?: string
  /** Names in lower case. */
  readonly headers: Readonly<Record<string, string>>
  /** The address that answered, after all redirects. */
  readonly url: string
  /**
   * The numeric address of the server that answered, written as in a URL, if that server is in this home's own network.
   * The addresses that the answer names may then lead into this network, too.
   */
  readonly homeAddress?: string
  /** The uncompressed body. It must be read to its end or cancelled, or the connection stays open. */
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

/** Thrown when there is no answer, or when it breaks off. */
export class HttpFailure extends Error {
  static {
    sendableError('HttpFailure', this)
  }
  readonly kind: HttpFailureKind

  constructor(kind: HttpFailureKind, message: string, cause?: unknown) {
    super(message, { cause })
    this.kind = kind
  }

  /** The system's code for the failure, such as "ECONNREFUSED". */
  get code(): string {
    return String((this.cause as { code?: unknown } | undefined)?.code ?? '')
  }

  /** The host's name couldn't be looked up. */
  get isLookup(): boolean {
    return /^(?:ENOTFOUND|EAI_)/.test(this.code)
  }
}
