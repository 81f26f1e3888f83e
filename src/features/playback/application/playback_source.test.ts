import { expect, test } from 'vitest'
import type { Playlist } from '../../../database/records.ts'
import { isHlsAddress, isPlayableStreamAddress, sourceTraits, type PlaybackSource } from './playback_source.ts'

test.each([
  ['https://tv.test/1', true],
  ['RTSP://tv.test/1', true],
  ['srt://tv.test:9000?mode=caller', true],
  ['udp://@239.0.0.1:1234', true],
  ['rtsp:///1', false],
  ['file:///etc/passwd', false],
  ['/etc/passwd', false],
  ['javascript:alert(1)', false],
])('%s may be played: %s', (address, expected) => {
  expect(isPlayableStreamAddress(address)).toBe(expected)
})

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
    { kind: 'recording', recording: { programTitleAtRecordTime: null, channelNameAtRecordTime: 'News' } },
    'News',
    'News',
  ],
])('titles of %j', (source, title, subtitle) => {
  expect(sourceTraits(source as PlaybackSource)).toMatchObject({ title, subtitle })
})
