import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { readHlsList } from '../../../core/network/hls_list.ts'
import { pause } from '../../../core/pause.ts'
import { bestVariant, plainSegments } from './capture_hls.ts'
import { answerOf, hostAddress as host, packetsOf, recordFor } from './fixture_capture.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Records a minute of a channel. Each of `lists` is what one poll finds: the first segment's number, then the segments'
 * names. Gives what was recorded, and the seconds between the polls.
 */
async function record(lists: readonly string[], more = '') {
  const polls = [...lists]
  const polledAt: number[] = []
  let last = ''
  const { caught, notes } = await recordFor(60, async ({ url }) => {
    if (url !== `${host}list`) return answerOf(packetsOf(url.charCodeAt(host.length)), url)
    if (polls[0] === 'gone') return { status: 503, headers: {}, url, body: new Response('').body! }
    // The last list was complete, and doesn't change any more.
    if (polls.length === 0) return answerOf(last, url)
    polledAt.push(Date.now())
    const [number, ...names] = polls.shift()!.split(' ')
    const end = polls.length === 0 ? '#EXT-X-ENDLIST' : ''
    const segments = names.map((name) => `#EXTINF:6,\n${name}\n`).join('')
    last = `#EXTM3U\n${more}#EXT-X-MEDIA-SEQUENCE:${number}\n${segments}${end}`
    return answerOf(last, url)
  })
  const pauses = polledAt.slice(1).map((at, i) => (at - polledAt[i]!) / 1000)
  return { caught: `${String.fromCharCode(...caught)} ${notes}`, pauses }
}

test.each([
  ['addresses that change at each poll', ['1 a?1 b?1', '2 b?2 c?2'], 'abc source_ended'],
  ['names that are used again', ['1 a b', '3 a b'], 'abab source_ended'],
  ['segments that came and went', ['1 a b', '4 d e'], 'abde partial_gap source_ended'],
  ['a list that another server still has', ['8 a b c', '7 z a b', '9 b c d'], 'abcd source_ended'],
  ['a list that is empty for a moment', ['8 a b', '0', '9 b c'], 'abc source_ended'],
  ['a list that is empty at first', ['0', '9 b c'], 'bc source_ended'],
  ['a provider that counts anew', ['90 a b', '0 c d'], 'abcd partial_gap source_ended'],
  ['a channel whose end is missing', ['1 a b', 'gone'], 'ab partial_gap'],
])('%s', async (_, lists, caught) => {
  expect((await record(lists)).caught).toBe(caught)
})

test.each([
  ['once another segment must be there', '', ['1 a b', '2 b c', '3 c d'], [6, 6]],
  ['sooner when that is late', '', ['1 a b', '1 a b', '2 b c'], [6, 3]],
  ['before it has changed altogether, whatever it claims', '3600', ['1 a b', '2 b c', '1 a b c d e f'], [6, 6]],
  ['not all the time, whatever it claims', '0.01', ['1 a b', '2 b c'], [1]],
])('a list is read again %s', async (_, claimed, lists, pauses) => {
  expect((await record(lists, claimed && `#EXT-X-TARGETDURATION:${claimed}\n`)).pauses).toEqual(pauses)
})

test('a line that is hardly faster than the channel misses nothing', async () => {
  const startedAt = Date.now()
  const { caught, notes } = await recordFor(360, async ({ url, signal }) => {
    if (url !== `${host}list`) {
      await pause(6000 / 1.1, signal!)
      return answerOf(packetsOf(Number(url.slice(host.length))), url)
    }
    const first = Math.floor((Date.now() - startedAt) / 6000)
    const segments = Array.from({ length: 5 }, (_, i) => `#EXTINF:6,\n${first + i}\n`)
    return answerOf(`#EXTM3U\n#EXT-X-TARGETDURATION:6\n#EXT-X-MEDIA-SEQUENCE:${first}\n${segments.join('')}`, url)
  })
  expect({ caught, notes }).toEqual({ caught: Array.from(caught, (_, i) => i), notes: '' })
  expect(caught.length).toBeGreaterThanOrEqual(60)
})

interface Listed {
  first: number
  count: number
  isOver?: boolean
}

/** The last hour of a channel, listed in segments of 6 s. Segment 600 begins together with the recording. */
const lastHour = (seconds: number): Listed => ({ first: Math.floor(seconds / 6), count: 600 })

/**
 * A channel whose encoder begins anew after ten minutes: its list says for ten seconds that the stream is over, and
 * then counts from 0 again.
 */
const restarted = (seconds: number): Listed =>
  seconds < 610
    ? { first: Math.floor(Math.min(seconds, 600) / 6), count: 5, isOver: seconds >= 600 }
    : { first: Math.floor((seconds - 610) / 6), count: 5 }

test.each([
  { when: 'its last hour is listed', listAt: lastHour, first: 595, minutes: 60, notes: '' },
  {
    when: 'it should have begun ten minutes ago, and that is still listed',
    listAt: lastHour,
    lateMinutes: 10,
    first: 495,
    minutes: 70,
    notes: '',
  },
  {
    when: 'five minutes are missing',
    listAt: lastHour,
    gone: [700, 750],
    first: 595,
    minutes: 55,
    notes: 'partial_gap',
  },
  {
    when: 'its last hour is listed, and its encoder begins anew just then',
    listAt: (seconds) => ({ ...lastHour(seconds + 6000), isOver: seconds < 5 }),
    first: 1595,
    minutes: 60,
    notes: '',
  },
  { when: 'its encoder begins anew', listAt: restarted, first: 0, minutes: 60, notes: 'partial_gap' },
])('an hour of a channel is caught where $when', async ({ listAt, lateMinutes = 0, gone = [0, 0], ...expected }) => {
  const startedAt = Date.now()
  const late = lateMinutes * 60_000
  const { caught, notes } = await recordFor(
    3600,
    async ({ url }) => {
      const name = url.slice(host.length)
      if (name !== 'list') {
        const isGone = Number(name) >= gone[0]! && Number(name) < gone[1]!
        return isGone ? { ...answerOf('', url), status: 404 } : answerOf(packetsOf(Number(name) % 251), url)
      }
      const { first, count, isOver } = listAt((Date.now() - startedAt) / 1000)
      const segments = Array.from({ length: count }, (_, i) => `#EXTINF:6,\n${first + i}\n`).join('')
      const head = `#EXTM3U\n#EXT-X-TARGETDURATION:6\n#EXT-X-MEDIA-SEQUENCE:${first}\n`
      return answerOf(`${head}${segments}${isOver ? '#EXT-X-ENDLIST' : ''}`, url)
    },
    new Date(startedAt - late),
  )
  expect({ first: caught[0], notes }).toEqual({ first: expected.first % 251, notes: expected.notes })
  expect(Math.abs(caught.length / 10 - expected.minutes)).toBeLessThan(1)
  // The segments are there once each, in their order, but for one gap at most.
  const steps = caught.slice(1).map((name, i) => (name - caught[i]! + 251) % 251)
  expect(steps.filter((step) => step !== 1).length).toBe(expected.notes ? 1 : 0)
})

const sound = (more: string) => `#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="a",NAME="English"${more}\n`
const variant = (address: string, bandwidth: number, more = '') =>
  `#EXT-X-STREAM-INF:AVERAGE-BANDWIDTH=1,BANDWIDTH=${bandwidth}${more}\n${address}\n`

test.each([
  ['the best variant', variant('low', 800) + variant('high', 2500) + variant('other', 2500), 'high'],
  ['the best with sound', sound(',URI="x"') + variant('silent', 900, ',AUDIO="a"') + variant('whole', 800), 'whole'],
  ['one that has a sound', sound('') + sound(',URI="x"') + variant('whole', 900, ',AUDIO="a"'), 'whole'],
  ['no variant of a list of segments', '#EXTINF:6,\na.ts', null],
])('%s is recorded', (_, text, name) => {
  expect(bestVariant(readHlsList(`#EXTM3U\n${text}`, host))).toBe(name && host + name)
})

test.each([
  ['encrypted segments', '#EXT-X-KEY:METHOD=AES-128,URI="k"\n#EXTINF:6,\na', 'failure_hls_encrypted'],
  ['segments in MP4', '#EXT-X-MAP:URI="init.mp4"\n#EXTINF:6,\na', 'failure_hls_unsupported_format'],
  ['parts of one file', '#EXTINF:6,\n#EXT-X-BYTERANGE:9@0\na', 'failure_hls_unsupported_format'],
  [
    'sound of its own alone',
    sound(',URI="x"') + variant('silent', 900, ',AUDIO="a"'),
    'failure_hls_unsupported_format',
  ],
  ['plain segments', '#EXT-X-KEY:METHOD=NONE\n#EXTINF:6,\na', null],
])('a list with %s', (_, text, failure) => {
  const list = readHlsList(text, host)
  const read = () => bestVariant(list) ?? plainSegments(list).join()
  if (failure) expect(read).toThrow(failure)
  else expect(read()).toBe(`${host}a`)
})
