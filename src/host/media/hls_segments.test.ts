/*
 * Checks which segments `liveSegments` gives, and in what order, when a channel's playlists
 * overlap, fail or change their numbers. `segmentsOf` turns short texts into playlists, plays the
 * provider, and joins the names that come. Fake timers let the waits pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { readHlsList, type HlsSegment } from '../../core/network/hls_list.ts'
import { liveSegments } from './hls_segments.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * The segments that come of a channel. Its playlists are given as "first number: segments", or as "-" if refused. "f@5"
 * is a part of the file f.
 */
async function segmentsOf(lists: readonly string[], refused: readonly string[] = []) {
  let reads = 0
  const refusals = [...refused]
  const readList = async () => {
    // The last list is given again for all later reads. It alone has an end mark, which lets the
    // stream finish.
    const at = Math.min(reads++, lists.length - 1)
    const [number, names = ''] = lists[at]!.split(': ')
    if (number === '-') throw new Error('a refused list')
    const segments = names
      .split(' ')
      .map((name) => `#EXTINF:4,\n${name.replace(/(.+)@(.+)/, '#EXT-X-BYTERANGE:5@$2\n$1')}`)
    const end = at === lists.length - 1 ? '#EXT-X-ENDLIST' : ''
    const head = `#EXTM3U\n#EXT-X-TARGETDURATION:4\n#EXT-X-MEDIA-SEQUENCE:${number}`
    return readHlsList([head, ...segments, end].join('\n'), 'http://host/')
  }
  async function* read({ address, bytes }: HlsSegment) {
    const name = address.slice('http://host/'.length) + (bytes ? `@${bytes.start}` : '')
    // Each entry refuses one attempt and is then removed, so a name listed twice fails twice.
    const at = refusals.indexOf(name)
    if (at >= 0) throw new Error(`${refusals.splice(at, 1)[0]} is refused`)
    yield Buffer.from(name)
  }
  const all = Array.fromAsync(liveSegments(readList, read, new AbortController().signal), String)
  // Keeps a rejection that comes while the timers run from being reported as unhandled. The
  // `await` below still throws it.
  all.catch(() => {})
  await vi.runAllTimersAsync()
  return (await all).join(' ')
}

// Of four segments in the first list, the last three come. One refused once still comes, one
// refused twice is skipped. Numbers may jump or restart, so a repeat must be known by its address,
// and by its first byte where parts share a file.
test.each([
  { when: 'lists go on', lists: ['7: a b c d', '8: b c d e', '9: c d e f'], come: 'b c d e f' },
  { when: 'one list is refused', lists: ['7: a b c', '-', '9: c d e'], come: 'a b c d e' },
  { when: 'the first list is refused', lists: ['-', '7: a b c'], come: 'a b c' },
  { when: 'one list is old', lists: ['7: a b c', '6: z a b', '8: b c d'], come: 'a b c d' },
  { when: 'a segment is missing', lists: ['7: a b c', '8: b c d'], refused: ['b', 'b'], come: 'a c d' },
  { when: 'the newest one is late', lists: ['7: a b c', '8: b c d'], refused: ['c'], come: 'a b c d' },
  { when: 'the very last one is late', lists: ['7: a b c'], refused: ['c'], come: 'a b c' },
  { when: 'the provider counts anew', lists: ['70: a b c', '0: b c d', '1: c d e'], come: 'a b c d e' },
  { when: 'each server counts for itself', lists: ['7: a b c', '70: b c d', '9: c d e'], come: 'a b c d e' },
  {
    when: 'parts of one file get new numbers',
    lists: ['70: f@0 f@5 f@10', '0: f@0 f@5 f@10 f@15'],
    come: 'f@0 f@5 f@10 f@15',
  },
  { when: 'its encoder starts anew', lists: ['70: a b c', '0: k', '0: k l'], come: 'a b c k l' },
])('$when: each segment comes once', async ({ lists, refused, come }) => {
  expect(await segmentsOf(lists, refused)).toBe(come)
})

test('a channel that is gone tells why', async () => {
  // Reads after the first are all refused, so this settles only if `liveSegments` gives up and
  // passes on the list's own error.
  await expect(segmentsOf(['7: a b c', '-', '-', '-', '-', '-', '-'])).rejects.toThrow('a refused list')
})
