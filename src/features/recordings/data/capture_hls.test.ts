import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { readHlsList } from '../../../core/network/hls_list.ts'
import { pause } from '../../../core/pause.ts'
import { bestVariant, plainSegments } from './capture_hls.ts'
import { answerOf, hostAddress as host, packetsOf, recordFor } from './fixture_capture.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Records a minute of a channel whose list reads so at each poll: the first segment's number, then their names. Gives what
 * was caught, and the seconds between the polls.
 */
async function record(lists: readonly string[], more = '') {
  const polls = [...lists]
  const polledAt: number[] = []
  const { caught, notes } = await recordFor(60, async ({ url }) => {
    if (url !== `${host}list`) return answerOf(packetsOf(url.charCodeAt(host.length)), url)
    if (polls[0] === 'gone') return { status: 503, headers: {}, url, body: new Response('').body! }
    polledAt.push(Date.now())
    const [number, ...names] = polls.shift()!.split(' ')
    const end = polls.length === 0 ? '#EXT-X-ENDLIST' : ''
    const segments = names.map((name) => `#EXTINF:6,\n${name}\n`).join('')
    return answerOf(`#EXTM3U\n${more}#EXT-X-MEDIA-SEQUENCE:${number}\n${segments}${end}`, url)
  })
  const pauses = polledAt.slice(1).map((at, i) => (at - polledAt[i]!) / 1000)
  return { caught: `${String.fromCharCode(...caught)} ${notes}`, pauses }
}

test.each([
  ['addresses that change at each poll', ['1 a?1 b?1', '2 b?2 c?2'], 'abc source_ended'],
  ['names that are used again', ['1 a b', '3 a b'], 'abab source_ended'],
  ['segments that came and went', ['1 a b', '4 d e'], 'abde partial_gap source_ended'],
  ['a list that another server still has', ['8 a b c', '7 z a b', '9 b c d'], 'abcd source_ended'],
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

const sound = (more: string) => `#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="a",NAME="English"${more}\n`
const variant = (address: string, bandwidth: number, more = '') =>
  `#EXT-X-STREAM-INF:AVERAGE-BANDWIDTH=1,BANDWIDTH=${bandwidth}${more}\n${address}\n`

test.each([
  ['the best variant', variant('low', 800) + variant('high', 2500) + variant('other', 2500), 'high'],
  ['one with its sound', sound(',URI="x"') + variant('silent', 900, ',AUDIO="a"') + variant('whole', 800), 'whole'],
  ['one with a sound inside', sound('') + sound(',URI="x"') + variant('whole', 900, ',AUDIO="a"'), 'whole'],
  ['none of segments', '#EXTINF:6,\na.ts', null],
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
  ['nothing of this', '#EXT-X-KEY:METHOD=NONE\n#EXTINF:6,\na', null],
])('a list with %s', (_, text, failure) => {
  const list = readHlsList(text, host)
  const read = () => bestVariant(list) ?? plainSegments(list).join()
  if (failure) expect(read).toThrow(failure)
  else expect(read()).toBe(`${host}a`)
})
