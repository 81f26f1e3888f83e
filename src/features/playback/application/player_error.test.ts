import { expect, test } from 'vitest'
import { engineErrorOf, type ErrorKind } from '../player_engine.ts'
import { classifyPlayerError, networkFailureOf } from './player_error.ts'

test.each<[string, ErrorKind]>([
  ['HTTP error 403 Forbidden', 'authFailure'],
  ['Server returned 401.', 'authFailure'],
  ['Too many connections (403)', 'concurrentLimit'],
  ['CONNECTION REFUSED', 'connectionFailure'],
  ['Failed to open http://dns.tv.test/live/forbidden/401/14031.ts', 'connectionFailure'],
  ['Failed to open 14031.ts', 'connectionFailure'],
  ['stopped at 12.403 s', 'generic'],
  ['No audio, no video', 'codecUnsupported'],
  ['no video', 'generic'],
  ['could not read https://codec.test/network', 'generic'],
])('%s: %s', (text, kind) => {
  expect(classifyPlayerError(text)).toBe(kind)
})

test.each([
  ['DNS lookup failed', {}, 'dnsFailure'],
  ['Connection timed out', { kind: 'connectionFailure' }, 'connectTimeout'],
  ['TLS handshake failed', {}, 'tlsFailure'],
  ['Connection refused by http://timeout.test/status/404', {}, 'socketError'],
  ['HTTP/1.1 503', { kind: 'connectionFailure' }, null],
  ['Connection closed', { kind: 'connectionFailure', httpStatus: 500 }, null],
  ['no decoder', {}, null],
] as const)('%s tells of the network: %s %s', (text, more, failure) => {
  expect(networkFailureOf({ ...engineErrorOf(text), ...more })).toBe(failure)
})
