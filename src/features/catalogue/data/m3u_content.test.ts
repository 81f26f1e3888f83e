import { expect, test } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import { classifyM3uEntry, fileExtension, groupM3uSeries, parseEpisodeTitle, trailingYear } from './m3u_content.ts'
import type { M3uEntry } from './m3u_parser.ts'

const entry = (name: string, streamUrl = 'http://host/1', more: Partial<M3uEntry> = {}): M3uEntry => ({
  name,
  streamUrl,
  tvgId: null,
  tvgLogo: null,
  groupTitle: null,
  tvArchive: false,
  tvArchiveDays: 0,
  catchupSource: null,
  tvgType: null,
  hasMediaMarker: false,
  ...more,
})

test.each<[string, string, Partial<M3uEntry>, 'live' | 'movie' | 'episode']>([
  ['Show S01E02', 'http://host/VOD/1.ts', {}, 'movie'],
  ['Show S01E02', 'http://host/series/u/p/1.ts', {}, 'episode'],
  ['Show', 'http://host/series/u/p/1.ts', {}, 'movie'],
  ['Film', 'http://movies.host/moviestar/1', {}, 'live'],
  ['Film', 'http://host/1.ts?from=/movie/', {}, 'live'],
  ['Film', 'http://host/1.ts', { tvgType: ' Movie ' }, 'movie'],
  ['Show S01E02', 'http://host/1.ts', { hasMediaMarker: true }, 'episode'],
  ['Show S01E02', 'http://host/1.mkv', { tvArchive: true }, 'live'],
  ['Friends 24/7 S01E02', 'http://host/1.mkv', {}, 'live'],
  ['NDTV 24x7', 'http://host/1', {}, 'live'],
  ['Fight S01E02', 'http://host/1.mkv', { groupTitle: 'PPV events' }, 'live'],
  ['Film', 'http://host/1.MKV?token=a.ts', {}, 'movie'],
  ['Show S01E02', 'http://host/1.ts', {}, 'live'],
  ['Show 1x05', 'http://host/1', {}, 'episode'],
  ['Show 1x05', 'http://host/1.m3u8', {}, 'episode'],
  ['News', 'http://host/1.m3u8', {}, 'live'],
  ['Movies HD', 'http://host/hls/movies/index.m3u8', {}, 'live'],
  ['Comedy', 'http://host/series/a/b/index.m3u8', {}, 'live'],
  ['Film', 'http://host/movie/u/p/1.m3u8', {}, 'movie'],
  ['Camera', 'http://host/live/camera.flv', {}, 'live'],
  ['Camera', 'http://host/app/camera.flv?auth=1', {}, 'live'],
  ['Film', 'http://host/vod/film.flv', {}, 'movie'],
  ['Show S01E02', 'http://host/1.flv', {}, 'episode'],
  ['Show S01E02', 'http://host/live/u/p/1', {}, 'live'],
  ['Film', 'http://host/movie/live/p/1.mp4', {}, 'movie'],
  ['Extreme 4x4', 'http://host/1', {}, 'live'],
  ['Extreme 4x4 S01E02', 'http://host/1', {}, 'episode'],
  ['Show 2x3', 'http://host/1.mkv', {}, 'episode'],
])('%s at %s %j is %s', (name, address, more, expected) => {
  const content = classifyM3uEntry(entry(name, address, more))
  expect(typeof content === 'string' ? content : 'episode').toBe(expected)
})

test.each([
  ['Show (2019) 1080p S02E10', 'Show', 2, 10],
  ['Show - Season 1 Episode 3', 'Show', 1, 3],
  ['[] |FR| Le Bureau VOSTFR S1 E1000 fin', '|FR| Le Bureau', 1, 1000],
  ['S01E01', null, 0, 0],
  ['Show S01', null, 0, 0],
])('%s is an episode of %s', (name, title, season, episode) => {
  const expected = title && { seriesTitle: title, seriesKey: title.toLowerCase(), season, episode }
  expect(parseEpisodeTitle(name)).toEqual(expected)
})

test('years and extensions', () => {
  expect(['Film (1999) ', 'Film (1999) HD', '2001 (2001)', 'Film (1850)'].map(trailingYear)).toEqual([
    1999,
    null,
    2001,
    null,
  ])
  expect(['http://host/a.b/1.MP4/?x=.ts', 'http://host.com', 'file.ts', 'http://host/a.'].map(fileExtension)).toEqual([
    'mp4',
    null,
    'ts',
    null,
  ])
})

test('episodes come together as series', () => {
  const lines: string[] = []
  configureLogger({ print: (line) => lines.push(line) })
  const episodes = [
    entry('show S01E03', 'http://host/3', { groupTitle: 'A' }),
    entry('Other S01E01'),
    entry('Show S01E02', 'http://host/2', { groupTitle: 'B', tvgLogo: 'logo' }),
    entry('Show HD S01E02', 'http://secret.host/again', { groupTitle: 'B', tvgLogo: 'late' }),
    entry('Show S02E01', 'http://host/4', { groupTitle: 'B' }),
    entry('Show S01E01', 'http://host/1', { groupTitle: 'A' }),
  ]
  const series = groupM3uSeries(episodes.map((episode) => [episode, parseEpisodeTitle(episode.name)!] as const))
  expect(series).toMatchObject([
    { key: 'show', title: 'show', logo: 'logo', groupTitles: ['A', 'B'] },
    { key: 'other', groupTitles: [null] },
  ])
  expect(series[0]!.episodes.map(({ entry }) => entry.streamUrl)).toEqual([1, 2, 3, 4].map((i) => `http://host/${i}`))
  expect(lines.join()).toContain('duplicate S1 E2 for "show"')
  expect(lines.join()).not.toContain('secret')
})

test.each([
  ['the same episode of two years', ['A (1978) S01E01', 'A (2004) S01E01'], ['A (1978): 1', 'A (2004): 1']],
  ['seasons with years of their own', ['A (2019) S01E01', 'A (2020) S02E01'], ['A: 2']],
  [
    'so beside another series',
    ['A (2020) S02E01', 'A (2019) S01E01', 'A (1960) S01E01'],
    ['A (2019): 2', 'A (1960): 1'],
  ],
  ['a season without a year', ['A (1990) S01E01', 'A (2010) S01E01', 'A S02E01'], ['A (1990): 1', 'A (2010): 2']],
])('%s', (_, names, expected) => {
  const series = groupM3uSeries(names.map((name) => [entry(name), parseEpisodeTitle(name)!] as const))
  expect(series.map(({ title, episodes }) => `${title}: ${episodes.length}`)).toEqual(expected)
})
