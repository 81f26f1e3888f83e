import { expect, test } from 'vitest'
import { HttpFailure } from '../network/http.ts'
import { DiskFull } from './disk_full.ts'
import { errorFromData, errorToData } from './error_data.ts'
import { StreamError, streamFailure } from './stream_failure.ts'
import { failureKind, userMessageForError } from './user_messages.ts'

const context = { language: 'en', connectTimeoutSeconds: 15, receiveTimeoutSeconds: 20 } as const
const named = (name: string, fields = {}) => Object.assign(new Error('raw'), { name, ...fields })

test.each([
  [
    new HttpFailure('connectTimeout', 'raw'),
    "Couldn't connect within 15s. Check the address, or raise the connect timeout in Settings → Playback.",
  ],
  [
    named('XtreamNetworkException', { kind: 'readTimeout' }),
    "The provider stopped sending data after 20s. If it's just slow, raise the read timeout in Settings → Playback.",
  ],
  [
    named('XtreamServerException', { status: 404, hint: 'checkHost' }),
    "Provider server returned HTTP 404 — check the host address; that doesn't look like an Xtream Codes server.",
  ],
  [named('XtreamServerException', { status: null, hint: 'none' }), 'Provider server returned an error.'],
  [named('EpgFetchException', { status: null }), "Couldn't download the EPG."],
  [named('PortalApiException', { code: 'server_error' }), "The portal couldn't answer. Try again later."],
  [
    named('PortalApiException', { code: 'portal_key_missing' }),
    'This device has no portal key. Ask your reseller for one.',
  ],
  [named('NoPortalKeyException', {}), 'check did not reach the server'],
  [new DOMException('raw', 'AbortError'), 'Request was cancelled.'],
  [new TypeError('fetch failed', { cause: named('Error', { code: 'ENOTFOUND' }) }), 'Network unreachable.'],
  [named('Error', { code: 'EROFS' }), 'Storage error.'],
  [named('Error', { code: 'ENOSPC' }), 'This device is running out of space. Free some up and try again.'],
  [
    named('Error', { code: 'ERR_SQLITE_ERROR', errcode: 13 }),
    'This device is running out of space. Free some up and try again.',
  ],
  [named('Error', { code: 'ERR_SQLITE_ERROR', errcode: 5 }), 'The database was busy — please try again.'],
  [named('Error', { code: 'ERR_SQLITE_ERROR', errcode: 787 }), 'Storage error.'],
  [named('Error', { code: 'Z_DATA_ERROR' }), "Couldn't read the response."],
  [named('TypeError', { code: 'ERR_INVALID_URL' }), "Couldn't read the response."],
  [named('SyntaxError'), "Couldn't read the response."],
  [new Error('no list at http://tv.example.com/get.php?password=x'), 'no list at <url>'],
  [new Error(''), 'Something went wrong.'],
  [undefined, 'Something went wrong.'],
])('%s reads "%s"', (error, message) => {
  expect(userMessageForError(error, context)).toBe(message)
})

const loop = new Error('')
loop.cause = new Error('', { cause: loop })

test.each([
  { failure: 'a full disk, told over the socket', error: errorFromData(errorToData(new DiskFull())), kind: 'passing' },
  {
    failure: 'a busy database behind other words',
    error: new Error('', { cause: named('', { errcode: 517 }) }),
    kind: 'passing',
  },
  {
    failure: 'a provider out of reach',
    error: new TypeError('', { cause: named('', { code: 'ECONNRESET' }) }),
    kind: 'passing',
  },
  { failure: 'a playlist that the portal has locked', error: named('PlaylistLocked'), kind: 'passing' },
  { failure: 'a stream that is refused', error: new StreamError(streamFailure('auth', '')), kind: 'passing' },
  { failure: 'a call that nobody answers', error: named('UnknownCall'), kind: 'broken' },
  { failure: 'a worker that has died', error: named('ConnectionLost'), kind: 'passing' },
  { failure: 'a request that was called off', error: new HttpFailure('cancelled', ''), kind: 'cancelled' },
  { failure: 'a fault of ours', error: new TypeError('x is undefined'), kind: 'broken' },
  { failure: 'an error nobody knows', error: new Error('', { cause: new RangeError('') }), kind: 'broken' },
  { failure: 'an error whose causes form a loop', error: loop, kind: 'broken' },
  { failure: 'the same error, told over the socket', error: errorFromData(errorToData(loop)), kind: 'broken' },
  { failure: 'a text', error: 'stopped', kind: 'broken' },
])('$failure counts as $kind', ({ error, kind }) => {
  expect(failureKind(error)).toBe(kind)
})

test('seconds in Arabic agree with their number', () => {
  const messageAfter = (connectTimeoutSeconds: number) =>
    userMessageForError(new HttpFailure('connectTimeout', ''), { ...context, language: 'ar', connectTimeoutSeconds })
  expect(messageAfter(10)).toContain('خلال 10 ثوانٍ.')
  expect(messageAfter(15)).toContain('خلال 15 ثانية.')
})

test('in the user’s language', () => {
  const error = new Error('refresh failed', { cause: named('XtreamAuthException') })
  expect(userMessageForError(error, { ...context, language: 'ar' })).toBe('رفض مزوّدك بيانات الاعتماد هذه.')
  const locked = errorFromData(errorToData(named('PlaylistLocked')))
  expect(userMessageForError(locked, { ...context, language: 'ar' })).toBe(
    'قائمة التشغيل هذه مقفلة ولا يمكن تغييرها هنا.',
  )
})
