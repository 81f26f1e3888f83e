import { expect, test } from 'vitest'
import { refusalKind } from './stream_failure.ts'

test('providers refuse by status, or by a text under any status', () => {
  for (const { status, text = '', kind } of [
    { status: 401, kind: 'auth' },
    { status: 403, text: 'Account expired', kind: 'auth' },
    { status: 403, text: 'Max connections reached', kind: 'concurrent' },
    { status: 200, text: 'Maximum number of simultaneous streams', kind: 'concurrent' },
    { status: 509, text: '<h1>Too many active connections</h1>', kind: 'concurrent' },
    { status: 458, kind: 'concurrent' },
    { status: 404, kind: 'gone' },
    { status: 410, kind: 'gone' },
    { status: 429, kind: 'refused' },
    { status: 200, text: '<html>It works</html>', kind: 'refused' },
    { status: 503, text: 'The connection to the streaming server failed', kind: 'network' },
  ])
    expect(refusalKind(status, text), `${status} ${text}`).toBe(kind)
})
