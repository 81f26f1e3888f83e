import { expect, test } from 'vitest'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { neighbourOf } from './zapping.ts'

/** "b2" is channel b in category 2. */
const channels = (names: string) =>
  names.split(' ').flatMap(([id, categoryId]) => (id ? [{ id, categoryId } as unknown as ListedChannel] : []))

test.each([
  { playing: 'b1', list: 'a1 b1 c1', ways: 'a c', why: 'in the middle' },
  { playing: 'c1', list: 'a1 b1 c1', ways: 'b a', why: 'at the end, which is the beginning' },
  { playing: 'a1', list: 'a1', ways: 'a a', why: 'alone' },
  { playing: 'c1', list: 'a1 b1 d1', ways: 'b d', why: 'hidden while it plays' },
  { playing: 'c1', list: 'a1 e1', ways: 'a e', why: 'hidden with its neighbours' },
  { playing: 'x1', list: 'a1 b1 c1', ways: 'c a', why: 'never in the list' },
  { playing: 'b1', list: '', ways: '- -', why: 'where no channel is left' },
  { playing: 'b1', list: 'a1 b1 c2 d1', ways: 'a d', inCategory: true, why: 'with a category chosen' },
  { playing: 'c2', list: 'a1 b1 d3', ways: 'b d', inCategory: true, why: 'of a category that was hidden' },
  { playing: 'b', list: 'a1 b c2', ways: 'a c', inCategory: true, why: 'without a category' },
])('$playing, $why, in "$list"', ({ playing, list, ways, inCategory = false }) => {
  const options = { lastStoodIn: channels('a1 b1 c2 d3 e1'), staysInCategory: inCategory }
  const [channel] = channels(playing)
  const found = ([-1, 1] as const).map((step) => neighbourOf(channel!, step, channels(list), options)?.id ?? '-')
  expect(found.join(' ')).toBe(ways)
})
