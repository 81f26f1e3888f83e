import { redactErrorText } from '../../../core/log/redaction.ts'
import type { NetworkFailureKind } from '../../../core/network/network_health.ts'
import { engineErrorOf, type EngineError, type ErrorKind } from '../player_engine.ts'

export type HostReachability = 'unknown' | 'reachable' | 'unreachable'

/** Why playback failed, as screens tell it. */
export interface PlayerError extends EngineError {
  readonly kind: ErrorKind
  /** Without addresses and logins. */
  readonly message: string
  /** Whether the network answered after the failure. */
  readonly reachability: HostReachability
}

export const noError: PlayerError = { ...engineErrorOf(''), kind: 'generic', reachability: 'unknown' }

export function playerErrorOf(error: EngineError): PlayerError {
  return {
    ...error,
    kind: error.kind ?? classifyPlayerError(error.message),
    message: redactErrorText(error.message),
    reachability: 'unknown',
  }
}

/** What kind of failure a text tells of. The first rule that fits wins. */
export function classifyPlayerError(text: string): ErrorKind {
  const words = withoutAddresses(text).toLowerCase()
  return kindsByWords.find(([, pattern]) => pattern.test(words))?.[0] ?? 'generic'
}

/** Addresses are full of names and numbers that say nothing about the failure. */
function withoutAddresses(text: string): string {
  return text.replace(/(?<![a-z0-9+.-])[a-z][a-z0-9+.-]*:\/\/\S*/gi, '')
}

/** What the failure says about the network; none when the provider has answered, or nobody knows. */
export function networkFailureOf({ kind, message, httpStatus }: EngineError): NetworkFailureKind | null {
  const words = withoutAddresses(message).toLowerCase()
  if (httpStatus !== null || httpStatusInText.test(words)) return null
  if ((kind ?? classifyPlayerError(message)) !== 'connectionFailure') return null
  if (/dns|host not found/.test(words)) return 'dnsFailure'
  if (/timeout|timed out/.test(words)) return 'connectTimeout'
  return /tls|ssl|handshake/.test(words) ? 'tlsFailure' : 'socketError'
}

const httpStatusInText =
  /\b(?:http(?:\/\d(?:\.\d)?)?(?:\s+(?:error|status(?:\s+code)?))?|status(?:\s+code)?|server returned)\s*[:=]?\s*[45]\d{2}\b/

const kindsByWords: readonly (readonly [ErrorKind, RegExp])[] = [
  ['concurrentLimit', /max connection|concurrent|too many connection/],
  ['authFailure', /(?<![\d.])40[13](?!\d)|forbidden|unauthor|not allowed|account expired/],
  ['connectionFailure', /network|connection refused|dns|host not found|no route|timed out|timeout/],
  ['connectionFailure', /failed to open|http error|tls|ssl|handshake/],
  ['codecUnsupported', /codec|decoder|unsupported format|demuxer|^(?=.*no video).*no audio/s],
]
