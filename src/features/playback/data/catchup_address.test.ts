import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Channel, Playlist } from '../../../database/records.ts'
import { buildCatchupUrl, CatchupUrlError } from './catchup_address.ts'

const xtream = { kind: 'xtream', host: 'http://tv.test', username: 'me', password: 'p/w' } as Playlist
const m3u = { kind: 'm3u_url' } as Playlist
const channel = {
  id: 5,
  name: 'News & more',
  providerStreamId: 'news.tv',
  tvArchive: true,
  xtreamStreamId: '123',
  streamUrl: 'http://tv.test/5',
} as Channel
const programme = { start: new Date('2024-03-03T18:05:00Z'), stop: new Date('2024-03-03T19:05:00Z') }

const zone = process.env['TZ']
beforeEach(() => {
  process.env['TZ'] = 'Etc/GMT-2'
})
afterEach(() => {
  if (zone === undefined) delete process.env['TZ']
  else process.env['TZ'] = zone
})

test.each<[string, Playlist, Partial<Channel>, string]>([
  ['timeshift in local time', xtream, {}, 'http://tv.test/timeshift/me/p%2Fw/60/2024-03-03:20-05/123.ts'],
  [
    'host without scheme',
    { ...xtream, host: ' tv.test:80// ' },
    {},
    'http://tv.test:80/timeshift/me/p%2Fw/60/2024-03-03:20-05/123.ts',
  ],
  [
    'Xtream channel that only has a template',
    xtream,
    { tvArchive: false, catchupSource: 'https://a/{utc}' },
    'https://a/1709489100',
  ],
  [
    'template in UTC, both forms of a key',
    m3u,
    { catchupSource: 'http://a/${start_year}{start_mon}{start_day}/{start_hour}-{end_hour}/{duration_min}' },
    'http://a/20240303/18-19/60',
  ],
  [
    'now, and how long ago',
    m3u,
    { catchupSource: 'http://a/{lutc}/{now}/{offset}/{offset:60}' },
    'http://a/1709496005/1709496005/6905/116',
  ],
  [
    'times in a form of their own',
    m3u,
    { catchupSource: 'http://a/{Y}{m}{d}{H}{M}{S}/${utc:Y-m-d:H}/{utcend:HMS}/{duration:60}' },
    'http://a/20240303180500/2024-03-03:18/190500/60',
  ],
  [
    'account that allows HLS alone',
    xtream,
    { streamUrl: 'http://tv.test/live/me/p%2Fw/123.m3u8' },
    'http://tv.test/timeshift/me/p%2Fw/60/2024-03-03:20-05/123.m3u8',
  ],
  [
    'names',
    m3u,
    { catchupSource: 'http://a/{tvg_id}?n={name}&d=${duration}' },
    'http://a/news.tv?n=News%20%26%20more&d=3600',
  ],
  [
    'template that belongs behind the address',
    m3u,
    { catchupSource: '?utc={utc}&end=${end}' },
    'http://tv.test/5?utc=1709489100&end=1709492700',
  ],
  [
    'the same behind a query',
    m3u,
    { catchupSource: '?utc={utc}', streamUrl: 'http://tv.test/5?k=1' },
    'http://tv.test/5?k=1&utc=1709489100',
  ],
])('%s', (_, playlist, more, address) => {
  const now = new Date('2024-03-03T20:00:05Z')
  expect(buildCatchupUrl(playlist, { ...channel, ...more }, programme, undefined, now)).toBe(address)
})

test.each([
  ['America/New_York', '2024-03-03:13-05'],
  ['Asia/Kolkata', '2024-03-03:23-35'],
])('an archive in %s is asked in its own time', (zoneOfServer, time) => {
  expect(buildCatchupUrl(xtream, channel, programme, zoneOfServer)).toContain(`/60/${time}/`)
})

test('a template with a word that nobody knows gives no address', () => {
  const odd = { ...channel, catchupSource: 'http://a/{utc}/{foo}' }
  expect(() => buildCatchupUrl(m3u, odd, programme)).toThrow(CatchupUrlError)
})

test('the length is given in whole minutes, and under half a minute there is nothing to play', () => {
  const lasting = (seconds: number) => ({ ...programme, stop: new Date(programme.start.getTime() + seconds * 1000) })
  expect(buildCatchupUrl(xtream, channel, lasting(90))).toContain('/2/2024-')
  expect(() => buildCatchupUrl(xtream, channel, lasting(29))).toThrow(
    'Catch-up URL could not be built for channel 5 (tvArchive=true, kind=PlaylistKind.xtream)',
  )
})

test.each<[Playlist, string | null, string]>([
  [xtream, null, 'missingXtreamStreamId'],
  [xtream, '1', 'other'],
  [m3u, null, 'other'],
])('a failure tells whether the stream id is missing', (playlist, xtreamStreamId, kind) => {
  expect(() => buildCatchupUrl(playlist, { ...channel, tvArchive: false, xtreamStreamId }, programme)).toThrow(
    expect.objectContaining({ kind }),
  )
})
