/*
 * Checks which words and buttons `statusContent` gives for a player state in a given situation.
 * Each expectation is one string, built by `shown` from the title, message, detail and button
 * labels, so a changed text, button or button order breaks a test. The failures run as a table
 * over a live channel, with overrides per row. The other tests cover missing, unplayable and ended
 * content, and when a retry may cover the picture.
 */
import { expect, test } from 'vitest'
import type { StreamFailure } from '../../../core/errors/stream_failure.ts'
import { noError, type PlayerState } from '../../playback/application/player_state.ts'
import { statusContent, type Situation } from './status_content.ts'

/**
 * The situation that `shown` starts from: a live channel, online, with hardware decoding on and
 * nothing else using the connection. A test names only what differs from it.
 */
const atChannel: Situation = {
  kind: 'live',
  backLabel: 'Back to channels',
  isOffline: false,
  hardwareDecoding: true,
  isManaged: false,
  isRecording: false,
  leftReceiver: null,
}
const atFilm: Situation = { ...atChannel, kind: 'movie', backLabel: 'Back to movie' }

/**
 * A width of 3840 is the smallest that counts as 4K in `sizeLabel` and as large in `codecMessage`,
 * so these rows also pin that limit.
 */
const hevc = { formatMime: 'video/hevc', formatWidth: 3840, formatHeight: 2160 }

// Each row holds a name, the failure's fields on top of `noError`, the situation's fields on top
// of `atChannel`, and the expected panel. The codes show how the detail is chosen: 2004 with
// status 404 gives "HTTP 404", since that code only repeats a bad status, while 7 without a status
// gives "Error 7". The AC-3 row has a height of 1080 but expects no size, because sizes are left
// out for sound.
test.each<[string, Partial<StreamFailure>, Partial<Situation>, string]>([
  [
    'nobody answers',
    { kind: 'silent' },
    {},
    "Can't reach the stream | This channel didn't answer. Try again, or pick another channel. | - | Retry, Other channels, Diagnostics",
  ],
  [
    'the internet is there',
    { kind: 'unavailable', httpStatus: 503, reachability: 'unreachable' },
    {},
    "Can't reach the stream | The internet is working here, so the problem is probably at your provider. Try again in a moment. | HTTP 503 | Retry, Other channels, Diagnostics",
  ],
  [
    'the device is offline, whatever the probe said',
    { kind: 'network', reachability: 'reachable' },
    { isOffline: true },
    "Can't reach the stream | Your box has no internet connection right now. Browsing still works from what is already downloaded. | - | Retry, Other channels, Diagnostics",
  ],
  [
    'another decoder may help',
    { kind: 'codec', formatSupport: 'handled', code: 2004, httpStatus: 404, ...hevc },
    {},
    "This channel won't play on this device | The device says it handles this format. Turning hardware decoding off in Playback settings sometimes gets it going. | HTTP 404 · H.265 (HEVC) · 4K | Retry, Playback settings, Copy error",
  ],
  [
    'no decoder could play the picture, so it was left out',
    { kind: 'pictureLeftOut', formatSupport: 'handled', ...hevc },
    {},
    "This channel won't play on this device | The device says it handles this format, but something went wrong opening it. | H.265 (HEVC) · 4K | Retry, Other channels, Copy error",
  ],
  [
    'the picture is too large',
    { kind: 'codec', formatSupport: 'unsupportedType', ...hevc },
    atFilm,
    "This won't play on this device | This is a 4K stream, which is more than this device can show. | H.265 (HEVC) · 4K | Retry, Back to movie, Copy error",
  ],
  [
    'the format is unknown',
    { kind: 'codec', formatSupport: 'unsupportedType', formatWidth: 1920, formatHeight: 1080, code: 7 },
    {},
    "This channel won't play on this device | This device doesn't know the format this stream uses. | Error 7 | Retry, Other channels, Copy error",
  ],
  [
    'only the sound can’t be decoded',
    { kind: 'codec', formatSupport: 'handled', formatMime: 'audio/ac3', formatHeight: 1080 },
    {},
    "This channel won't play on this device | This device can't play the sound on this stream. | AC-3 | Retry, Other channels, Copy error",
  ],
  [
    'the login is refused',
    { kind: 'auth', httpStatus: 403 },
    {},
    'Provider rejected the request | Credentials may have expired or your account may have been suspended. | HTTP 403 | Edit credentials, Retry, Diagnostics',
  ],
  [
    'a login that is kept elsewhere is refused',
    { kind: 'auth' },
    { isManaged: true },
    'Provider rejected the request | Credentials may have expired or your account may have been suspended. | - | Contact provider, Retry, Diagnostics',
  ],
  [
    'a recording here has the only connection',
    { kind: 'concurrent' },
    { isRecording: true },
    'Provider limits simultaneous streams | A recording is using the connection. The picture comes back when it ends. | - | Retry, Other channels, Diagnostics',
  ],
  [
    'a receiver may still have the connection',
    { kind: 'concurrent', mayPass: true },
    { leftReceiver: 'Bedroom' },
    'Provider limits simultaneous streams | Bedroom still plays what you last sent there, and may be using the connection. | - | Stop casting, Retry, Other channels',
  ],
  [
    'the provider may still count the last stream',
    { kind: 'concurrent', mayPass: true },
    {},
    'Provider limits simultaneous streams | Your provider may still be counting the last stream, or another device is using the connection. | - | Retry, Other channels, Diagnostics',
  ],
  [
    'the provider sends a web page',
    { kind: 'webPage', message: 'x', reachability: 'unreachable' },
    {},
    'Your provider refused this stream | This often means too many devices are using the account, or it has been blocked. Close the stream on another device, or contact your provider. | The provider sent a text in place of the stream | Retry, Other channels, Diagnostics',
  ],
  [
    'a file of this machine doesn’t open in time',
    { kind: 'timeout', message: 'Stream did not start within 12s', reachability: 'unreachable' },
    { kind: 'recording', backLabel: 'Back to recordings', isOffline: true },
    "This recording can't be read right now | Its file is on this device, but it doesn't play. Try again in a moment. | - | Retry, Back to recordings, Diagnostics",
  ],
  [
    'nobody knows why',
    { kind: 'unknown', message: 'x' },
    {},
    'Playback stopped unexpectedly | Something interrupted playback. You can retry or share the error message with your provider. | x | Retry, Copy error, Diagnostics',
  ],
])('a failure where %s', (_, error, at, expected) => {
  // `noError` fills in the fields that a row doesn't name. The phase `failed` yields the panel
  // without a footnote, as no further try is running.
  expect(shown({ phase: 'failed', contentId: 1, error: { ...noError, ...error } }, at)).toBe(expected)
})

test('what is gone, can’t be played or has ended', () => {
  // Without a second argument this is the live channel, which alone is offered "Go to Live" and
  // has its own text for `providerGone`.
  const missing = (reason: 'missingRow' | 'providerGone', at: Partial<Situation> = {}) =>
    shown({ phase: 'missing', contentId: 1, reason }, at)
  expect(missing('missingRow')).toBe(
    "This content isn't available anymore | This channel is no longer in your playlist. Try another one. | - | Go to Live, Back to channels",
  )
  // `providerGone` is turned into a failure of kind `gone`, so its buttons come from the failure
  // table. That is why Retry appears here but not for `missingRow`.
  expect(missing('providerGone')).toBe(
    "This channel isn't available right now | Your provider isn't sending this channel right now. Try again later or pick another one. | - | Retry, Go to Live, Back to channels",
  )
  // For a film, `offer` receives `false` in place of `goToLive` and drops it, which leaves just
  // the Back button.
  expect(missing('missingRow', atFilm)).toBe(
    "This content isn't available anymore | It may have been removed by your provider. Try another channel or title. | - | Back to movie",
  )
  const unavailable = { phase: 'unavailable', contentId: 1, message: 'no id', kind: 'missingXtreamStreamId' } as const
  // The state's `kind` chooses the message for catch-up, and its own `message` is shown unchanged
  // as the detail.
  expect(shown(unavailable, { kind: 'catchup', backLabel: 'Back to catch-up' })).toBe(
    "This stream can't be played | This programme can't be played back yet. Refresh your playlist to turn catch-up on for this channel. | no id | Back to catch-up, Diagnostics",
  )
  // The button reads "Back" although the situation says "Back to movie": the ended panel uses a
  // fixed label instead of `backLabel`.
  expect(shown({ phase: 'ended', contentId: 1, aspect: 'fit' }, atFilm)).toBe(
    "You're all caught up | This has finished playing. | - | Replay, Back",
  )
})

test('a channel that the provider no longer sends is called that while it is tried again', () => {
  const error = { ...noError, kind: 'gone' } as const
  const retrying = {
    phase: 'retrying',
    contentId: 1,
    aspect: 'fit',
    attempt: 1,
    dueAt: new Date(),
    slow: true,
  } as const
  // The two panels are compared through `shown`, which leaves out the footnote. Only the retrying
  // one has a footnote, so comparing the whole contents would fail.
  expect(shown({ ...retrying, error })).toBe(shown({ phase: 'missing', contentId: 1, reason: 'providerGone' }))
})

test('a panel covers the picture only once the fast tries have failed, and then until one succeeds', () => {
  // Both states carry the same failure, but under different names: `error` while waiting for the
  // next try, `lastError` while a try is opening.
  const error = { ...noError, kind: 'refused' } as const
  const common = { contentId: 1, aspect: 'fit' } as const
  const retrying = { ...common, phase: 'retrying', attempt: 5, dueAt: new Date(), error } as const
  const opening = { ...common, phase: 'opening', lastError: error } as const
  // Null means that no panel covers the picture, even though a failure is already known.
  expect(shown({ ...retrying, slow: false })).toBeNull()
  expect(shown({ ...opening, slowRetry: false })).toBeNull()
  // `toMatch` with a string looks for a part of the text, so the message and buttons aren't pinned
  // here.
  expect(shown({ ...retrying, slow: true })).toMatch('Your provider refused this stream')
  // Compares the whole contents, footnote and report included. The panel must stay identical when
  // a slow retry moves from waiting to opening, or it would change under the user with each try.
  expect(statusContent({ ...opening, slowRetry: true }, atChannel, 'fr')).toEqual(
    statusContent({ ...retrying, slow: true }, atChannel, 'fr'),
  )
})

/**
 * Returns null when there is no panel, so that tests can tell this from a panel with empty parts.
 */
function shown(state: PlayerState, at: Partial<Situation> = {}): string | null {
  const content = statusContent(state, { ...atChannel, ...at }, 'en')
  if (!content) return null
  const { title, message, detail, actions } = content
  // A null, undefined or empty detail becomes "-", which keeps four parts in each string. The
  // report, the footnote and the action ids don't appear in it.
  return [title, message, detail || '-', actions.map(({ label }) => label).join(', ')].join(' | ')
}
