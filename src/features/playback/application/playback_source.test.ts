import { expect, test } from 'vitest'
import type { Playlist } from '../../../database/records.ts'
import { isHlsAddress, sourceTraits, type PlaybackSource } from './playback_source.ts'

test.each([
  ['http://tv.test/LIST.M3U8?a=1', true],
  ['http://tv.test/live?type=M3u8', true],
  ['http://tv.test/live?output=m3u8', true],
  ['http://tv.test/1.ts?next=a.m3u8', false],
])('%s is HLS: %s', (address, expected) => {
  expect(isHlsAddress(address)).toBe(expected)
})

const playlist = {} as Playlist
test.each([
  [{ kind: 'movie', playlist, movie: { title: 'Film [4K] (2021)' } }, 'Film', null],
  [
    {
      kind: 'episode',
      playlist,
      series: { name: 'Show HD' },
      episode: { title: 'Pilot', seasonNumber: 1, episodeNumber: 12 },
    },
    'Pilot',
    'Show · S01E12',
  ],
  [
    { kind: 'episode', playlist, series: { name: 'Show' }, episode: { title: '', seasonNumber: 1, episodeNumber: 2 } },
    'Show',
    'S01E02',
  ],
  [
    { kind: 'recording', recording: { programTitleAtRecordTime: null, channelNameAtRecordTime: 'News' } },
    'News',
    'News',
  ],
])('titles of %j', (source, title, subtitle) => {
  expect(sourceTraits(source as PlaybackSource)).toMatchObject({ title, subtitle })
})
