import { expect, test } from 'vitest'
import type { StreamFailureKind } from '../../core/errors/failure_table.ts'
import { refusalKind, spokenFailure } from './refusal.ts'

test('providers refuse by status, or by a text under any status', () => {
  for (const { status, text = '', kind } of [
    { status: 401, kind: 'account' },
    { status: 403, text: 'Account expired', kind: 'account' },
    { status: 403, kind: 'auth' },
    { status: 403, text: 'Max connections reached', kind: 'concurrent' },
    { status: 200, text: 'Maximum number of simultaneous streams', kind: 'concurrent' },
    { status: 509, text: '<h1>Too many active connections</h1>', kind: 'concurrent' },
    { status: 458, kind: 'concurrent' },
    { status: 404, kind: 'gone' },
    { status: 410, kind: 'gone' },
    { status: 429, kind: 'tooOften' },
    { status: 200, text: '<html>It works</html>', kind: 'webPage' },
    { status: 503, text: 'The connection to the streaming server failed', kind: 'unavailable' },
  ])
    expect(refusalKind(status, text), `${status} ${text}`).toBe(kind)
})

test.each<[string, StreamFailureKind]>([
  ['HTTP error 403 Forbidden', 'auth'],
  ['Server returned 401.', 'account'],
  ['method DESCRIBE failed: 404 Not Found', 'gone'],
  ['Server returned 403: too many connections', 'concurrent'],
  ['CONNECTION REFUSED', 'unreachable'],
  ['Connection to tcp://404.test timed out', 'timeout'],
  ['TLS handshake failed', 'certificate'],
  ['Failed to open http://tls.tv.test/live/error/401/14031.ts', 'network'],
  ['stopped at 12.403 s', 'network'],
])('ffmpeg and libmpv only have words: %s', (words, kind) => {
  expect(spokenFailure(words).kind).toBe(kind)
})
