import { redactErrorText } from '../log/redaction.ts'
import { HttpFailure, type HttpFailureKind } from '../network/http.ts'
import { defineTexts, type Language } from '../translations/languages.ts'
import { sendableError } from './error_data.ts'
import { failureTable, type StreamFailureKind } from './failure_table.ts'

export type FormatSupport = 'handled' | 'exceedsCapabilities' | 'unsupportedSubtype' | 'unsupportedType' | 'unknown'

/**
 * Why a stream doesn't open, or doesn't play as it should. It is made where the failure is noticed first (in a
 * provider's answer, by ffmpeg or by a player), and reaches the screen unchanged. What follows from each kind is in
 * `failureTable`.
 */
export interface StreamFailure {
  readonly kind: StreamFailureKind
  /** The technical reason, in English, for whoever helps the user. Without addresses and logins. */
  readonly message: string
  readonly httpStatus: number | null
  /**
   * Whether the failure may go away by itself, even if its kind says otherwise: the provider may still be counting our
   * last stream.
   */
  readonly mayPass: boolean
  /** Whether the network answered after the failure. */
  readonly reachability: 'unknown' | 'reachable' | 'unreachable'
  /** The player's own error number. */
  readonly code: number | null
  /** The format that couldn't be decoded. */
  readonly formatMime: string | null
  readonly formatWidth: number | null
  readonly formatHeight: number | null
  readonly formatSupport: FormatSupport
}

export function streamFailure(
  kind: StreamFailureKind,
  message: string,
  more: Partial<StreamFailure> = {},
): StreamFailure {
  return {
    kind,
    message: redactErrorText(message),
    httpStatus: null,
    mayPass: false,
    reachability: 'unknown',
    code: null,
    formatMime: null,
    formatWidth: null,
    formatHeight: null,
    formatSupport: 'unknown',
    ...more,
  }
}

/** Carries a `StreamFailure` as an exception, also from one thread or process to another. */
export class StreamError extends Error {
  static {
    sendableError('StreamError', this)
  }
  readonly failure: StreamFailure

  constructor(failure: StreamFailure) {
    super(failure.message)
    this.failure = failure
  }
}

/** The `StreamFailure` for any error. `otherwise` is the kind for errors that aren't recognised. */
export function streamFailureOf(error: unknown, otherwise: StreamFailureKind = 'unknown'): StreamFailure {
  if (error instanceof StreamError) return error.failure
  if (!(error instanceof HttpFailure)) {
    if ((error as { code?: unknown } | null)?.code === 'ENOENT') return streamFailure('gone', 'no such file')
    return streamFailure(otherwise, error instanceof Error ? error.message : String(error))
  }
  if (error.isLookup) return streamFailure('unreachable', 'host not found')
  if (error.code === 'ECONNREFUSED') return streamFailure('unreachable', 'connection refused')
  if (/^E(?:HOST|NET)/.test(error.code)) return streamFailure('unreachable', 'no route to the host')
  return streamFailure(...httpFailures[error.kind])
}

const httpFailures: Readonly<Record<HttpFailureKind, [kind: StreamFailureKind, message: string]>> = {
  connectTimeout: ['timeout', 'connection timed out'],
  sendTimeout: ['timeout', 'connection timed out'],
  receiveTimeout: ['silent', 'the stream timed out'],
  badCertificate: ['certificate', 'TLS: the certificate is not valid'],
  tlsError: ['certificate', 'TLS handshake failed'],
  connectionError: ['network', 'the connection broke'],
  cancelled: ['network', 'cancelled'],
  unknown: ['unreachable', 'the network failed'],
}

/** Whether a plain text is a kind of failure. The host sends the kind as the status text of its HTTP answers. */
export const isFailureKind = (word: string | null | undefined): word is StreamFailureKind =>
  word != null && Object.hasOwn(failureTable, word)

/** What has happened, in a few words of the user's language. For an unknown failure that is its English message. */
export function failureSentence(
  { kind, message, httpStatus }: Pick<StreamFailure, 'kind' | 'message' | 'httpStatus'>,
  language: Language,
): string {
  const sentence = (kind === 'unknown' && message) || sentences(language)[kind]
  return httpStatus === null ? sentence : `${sentence} (HTTP ${httpStatus})`
}

const sentences = defineTexts(
  Object.fromEntries(Object.entries(failureTable).map(([kind, { sentence }]) => [kind, sentence])) as {
    [Kind in StreamFailureKind]: Record<Language, string>
  },
)
