import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import { playlistFromRow, type PlaylistKind } from '../../../database/records.ts'
import { fixtureRuntime } from '../../../platform/node/fixture_runtime.ts'
import {
  accountAnswers,
  addressOf,
  changes,
  m3uOf,
  providerList,
  type Entry,
  type ListedSeries,
  type ProviderList,
} from './fixture_lists.ts'
import type { ImportRuntime } from './import_contract.ts'
import { importM3u } from './m3u_import.ts'
import { enrichSeries } from './title_details.ts'
import { importXtreamLive, importXtreamMovies, importXtreamSeries } from './xtream_import.ts'

let runtime: ImportRuntime
let close: () => Promise<void>
/** What the provider lists now. */
let list: ProviderList

beforeEach(async () => {
  configureLogger({ print: () => {} })
  const fixture = await fixtureRuntime()
  close = () => fixture[Symbol.asyncDispose]()
  runtime = {
    ...fixture,
    http: async ({ url }) => {
      const { searchParams } = new URL(url)
      const answer = accountAnswers(list, searchParams.get('action') ?? '', Number(searchParams.get('series_id')))
      const text = url.endsWith('/list') ? m3uOf(list) : JSON.stringify(answer)
      return { status: 200, headers: {}, url, body: new Blob([text]).stream() }
    },
  }
})
afterEach(() => {
  vi.useRealTimers()
  return close()
})

const query = (sql: string) => runtime.database.transaction(({ connection }) => connection.values(sql))
const write = (sql: string) => runtime.database.transaction(({ connection }) => connection.exec(sql))

/** Adds a playlist and imports the list `from` for it. */
async function addPlaylist(kind: PlaylistKind, from: ProviderList) {
  const now = new Date()
  const login = { host: 'http://host', username: 'me', m3uUrl: 'http://host/list' }
  const playlist = { ...login, name: 'TV', kind, userAgent: '', createdAt: now, updatedAt: now }
  await runtime.database.playlists.insertPlaylist(playlist)
  list = from
  await refresh(kind)
}

async function refresh(kind: PlaylistKind) {
  const { playlists } = runtime.database
  await playlists.updatePlaylist(1, { password: list.password })
  const playlist = playlistFromRow((await playlists.findPlaylistRow(1))!)
  if (kind === 'm3u_url') return importM3u(runtime, playlist)
  await importXtreamLive(runtime, playlist)
  await importXtreamMovies(runtime, playlist)
  await importXtreamSeries(runtime, playlist)
  // The episodes of a series only come when its page is opened.
  for (const [id] of await query('SELECT id FROM series')) await enrichSeries(runtime, id as number)
}

/** The user's marks, each with the key of the entry that has it now. */
async function listMarks(): Promise<string[]> {
  const keys = new Map<unknown, string>()
  for (const kind of ['channels', 'movies'] as const) {
    for (const { id, key, group } of list[kind]) keys.set(group + addressOf(list, kind, id), key)
  }
  for (const { name, key, episodes } of list.series) {
    keys.set(name, key)
    for (const { id, key } of episodes) keys.set(addressOf(list, 'series', id), key)
  }
  const marks = await query(`
    WITH c AS (SELECT g.name || stream_url AS place, c.* FROM channels c JOIN categories g ON g.id = category_id),
      m AS (SELECT g.name || stream_url AS place, m.* FROM movies m JOIN categories g ON g.id = category_id)
    SELECT place, custom_name || custom_number || is_hidden || is_favorite || sort_order || custom_headers
      FROM c WHERE custom_name || is_hidden || is_favorite || custom_number <> '' UNION ALL
    SELECT place, 'favourite' FROM m WHERE is_favorite UNION ALL
    SELECT place, position_ms FROM m JOIN watch_progress ON kind = 'movie' AND content_id = m.id UNION ALL
    SELECT stream_url, position_ms FROM episodes e JOIN watch_progress ON kind = 'episode' AND content_id = e.id UNION ALL
    SELECT name, 'favourite' FROM series WHERE is_favorite UNION ALL
    SELECT place, 'recording ' || r.id FROM recordings r JOIN c ON c.id = channel_id
      WHERE source_key IN (stream_url, xtream_stream_id)`)
  return marks.map(([place, mark]) => `${keys.get(place)} ${String(mark)}`).sort()
}

const useMuch = `
  UPDATE playlists SET is_arranged = 1;
  UPDATE channels SET custom_name = 'Mine ' || id, custom_number = id, is_hidden = id % 2, is_favorite = id % 3 = 0,
    sort_order = (id * 7) % 90, custom_headers = '{"Referer":"x"}' WHERE id % 4 < 2;
  UPDATE movies SET is_favorite = 1 WHERE id % 5 = 0;
  UPDATE series SET is_favorite = 1 WHERE id % 3 = 0;
  -- Copies in several categories are favourites together.
  UPDATE channels SET is_favorite = 1 WHERE (name, stream_url) IN (SELECT name, stream_url FROM channels WHERE is_favorite);
  UPDATE movies SET is_favorite = 1 WHERE (title, stream_url) IN (SELECT title, stream_url FROM movies WHERE is_favorite);
  INSERT OR IGNORE INTO watch_progress (playlist_id, kind, content_id, provider_id, position_ms, duration_ms, last_watched_at)
    SELECT 1, 'movie', id, provider_stream_id, id, 9999, 1 FROM movies WHERE id % 3 > 0 UNION ALL
    SELECT 1, 'episode', id, provider_episode_id, id, 9999, 1 FROM episodes WHERE id % 7 = 0;
  INSERT INTO recordings (playlist_id, channel_id, channel_name_at_record_time, scheduled_start_at, scheduled_end_at,
      source_kind, source_key)
    SELECT 1, c.id, '', 1, 2, iif(kind = 'xtream', 'xtream', 'm3u'), iif(kind = 'xtream', xtream_stream_id, stream_url)
    FROM channels c JOIN playlists p ON p.id = playlist_id WHERE c.id % 10 = 0`

const sameInAllCategories = (marks: readonly string[]) => marks.map((mark) => mark.replace("'", '')).sort()

const names = Object.keys(changes) as (keyof typeof changes)[]
const first = providerList(160, 30, 5)

for (const kind of ['m3u_url', 'xtream'] as const) {
  test(`any two changes of a provider lose nothing and mix up nothing (${kind})`, async () => {
    for (const [i, one] of names.entries()) {
      for (const other of names.slice(i)) {
        await addPlaylist(kind, first)
        await write(useMuch)
        const marks = await listMarks()
        for (const next of [changes[other](changes[one](first)), first]) {
          list = next
          await refresh(kind)
          const keys = new Set([...list.channels, ...list.movies, ...list.series].map(({ key }) => key))
          for (const { episodes } of list.series) for (const { key } of episodes) keys.add(key)
          const told = marks.filter((mark) => {
            const key = mark.split(' ')[0]!
            // The user's place in a film is also his place in its copies.
            return keys.has(key) || (/^m\S+ \d/.test(mark) && keys.has(key.replace("'", '')))
          })
          const when = `${one}, ${other}${list === first ? ', then all as before' : ''}`
          expect(sameInAllCategories(await listMarks()), when).toEqual(sameInAllCategories(told))
        }
        await write(`DELETE FROM playlists; DELETE FROM sqlite_sequence`)
      }
    }
  })
}

/** Leaves out the first two channels for a while. Returns the marks that they have once they are back. */
async function missTwo(meanwhile: () => Promise<unknown>) {
  const whole = providerList(40, 3, 1)
  await addPlaylist('m3u_url', whole)
  await write(`
    UPDATE channels SET custom_number = id, is_favorite = 1, custom_name = 'Mine', last_watched_at = 5 WHERE id < 3`)
  list = { ...whole, channels: whole.channels.slice(2) }
  await refresh('m3u_url')
  expect(await query('SELECT count(*) FROM channels WHERE is_favorite')).toEqual([[0]])
  await meanwhile()
  await refresh('m3u_url')
  list = whole
  await refresh('m3u_url')
  return query(`
    SELECT custom_number, is_favorite, custom_name, last_watched_at FROM channels ORDER BY sort_order, id LIMIT 2`)
}

test.each([
  ['nothing happens', () => Promise.resolve(), [1, 1, 'Mine', 5], [2, 1, 'Mine', 5]],
  [
    'another channel gets the number',
    () => write('UPDATE channels SET custom_number = 1 WHERE id = 9'),
    [null, 1, 'Mine', 5],
    [2, 1, 'Mine', 5],
  ],
  [
    'the user starts anew',
    () => runtime.database.channels.resetCustomisation(1),
    [null, 0, null, 5],
    [null, 0, null, 5],
  ],
  [
    '90 days go by',
    () => write('UPDATE set_aside_rows SET since = since - 90 * 86400 - 9'),
    [null, 0, null, null],
    [null, 0, null, null],
  ],
])('channels are missing, and meanwhile %s', async (_, meanwhile, ...expected) => {
  expect(await missTwo(meanwhile)).toEqual(expected)
})

test('a channel that was missing during a reset comes back to its first place, and to its recording', async () => {
  const whole = providerList(40, 3, 1)
  await addPlaylist('m3u_url', whole)
  await write(`
    UPDATE playlists SET is_arranged = 1;
    UPDATE channels SET sort_order = 30 WHERE id = 2;
    INSERT INTO recordings (playlist_id, channel_id, channel_name_at_record_time, scheduled_start_at, scheduled_end_at,
        source_kind, source_key)
      SELECT 1, id, '', 1, 2, 'm3u', stream_url FROM channels WHERE id = 2`)
  list = { ...whole, channels: whole.channels.toSpliced(1, 1) }
  await refresh('m3u_url')
  const { channels } = runtime.database
  await channels.resetCustomisation(1)
  await channels.arrange(1, [11, 10])
  list = whole
  await refresh('m3u_url')
  expect(await query('SELECT id FROM channels ORDER BY sort_order, id LIMIT 3')).toEqual([[1], [2], [3]])
  expect(await query('SELECT channel_id FROM recordings')).toEqual([[2]])
})

test.each([
  ['channels go while the clock shows an earlier year', ['2020-01-01', '2026-05-01', '2026-05-02']],
  ['channels are missing while the clock shows a later year', ['2026-05-01', '2040-01-01', '2026-05-02']],
])('%s: their marks wait', async (_, clocks) => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-04-30') })
  const whole = providerList(40, 3, 1)
  await addPlaylist('m3u_url', whole)
  await write('UPDATE channels SET is_favorite = 1 WHERE id < 3')
  list = { ...whole, channels: whole.channels.slice(2) }
  for (const clock of clocks) {
    await runtime.database.playlists.updatePlaylist(1, { lastRefreshedAt: new Date() })
    vi.setSystemTime(new Date(clock))
    await refresh('m3u_url')
  }
  list = whole
  await refresh('m3u_url')
  expect(await query('SELECT count(*) FROM channels WHERE is_favorite')).toEqual([[2]])
})

test('what the user did to a channel that he took for a new one wins', async () => {
  const whole = providerList(40, 3, 1)
  await addPlaylist('xtream', whole)
  await write("UPDATE channels SET is_favorite = 1, custom_name = 'First', custom_number = 5 WHERE id = 9")
  const { name } = whole.channels[8]!
  const callIt = async (newName: string) => {
    const changed = { name: newName, id: 7, guideId: 'other', group: 'Elsewhere' }
    list = { ...whole, channels: whole.channels.map((channel, i) => (i === 8 ? { ...channel, ...changed } : channel)) }
    await refresh('xtream')
  }
  await callIt('Nobody knows me')
  await write("UPDATE channels SET custom_name = 'Second' WHERE name = 'Nobody knows me'")
  await callIt(name)
  const marks = await query(`SELECT custom_name, custom_number, is_favorite FROM channels WHERE name = '${name}'`)
  expect(marks).toEqual([['Second', 5, 1]])
})

test('a film begins at its own beginning, though another had its number', async () => {
  await addPlaylist('xtream', first)
  await write(`UPDATE movies SET is_favorite = 1 WHERE id = 2;
    INSERT INTO watch_progress SELECT 1, 'movie', id, provider_stream_id, 50, 99, 1 FROM movies WHERE id = 2`)
  const movies = first.movies.map((film, i) => (i === 1 ? { ...film, key: 'new', name: 'Another one (1999)' } : film))
  list = { ...first, movies }
  await refresh('xtream')
  expect(await listMarks()).toEqual([])
})

test('an M3U series with a new name is the old one if its episodes are', async () => {
  await addPlaylist('m3u_url', first)
  await write(useMuch)
  const marks = await listMarks()
  list = { ...first, series: first.series.map((one, i) => ({ ...one, name: `Renamed ${i}` })) }
  await refresh('m3u_url')
  expect(await listMarks()).toEqual(marks)
})

/** Three lists: one with a series of 1978, one with its remake of 2004 instead, and one with both. */
function remakes() {
  const [one, ...others] = first.series.toReversed() as [ListedSeries, ...ListedSeries[]]
  const from = (year: number, more: number) => {
    const episodes = one.episodes.map((episode) => ({
      ...episode,
      key: `${year}${episode.key}`,
      id: episode.id + more,
    }))
    return { ...one, key: String(year), name: `${one.name} (${year})`, episodes }
  }
  const [old, young] = [from(1978, 0), from(2004, 5000)]
  return [[old], [young], [young, old]].map((some) => ({ ...first, series: [...some, ...others] }))
}

test('a second M3U series of the same name comes, goes or takes the place, and no mark is lost or mixed up', async () => {
  const [old, young, both] = remakes() as [ProviderList, ProviderList, ProviderList]
  await addPlaylist('m3u_url', both)
  await write(`${useMuch}; UPDATE series SET is_favorite = name LIKE '%(1978)'`)
  const marks = await listMarks()
  const ofOld = marks.filter((mark) => !mark.startsWith('2004'))
  expect(ofOld).toContain('1978 favourite')
  for (const [next, expected] of [
    [old, ofOld],
    [changes.ids(both), marks],
    [changes.ids(young), marks.filter((mark) => !mark.startsWith('1978'))],
    [changes.ids(both), marks],
    [changes.ids(old), ofOld],
  ] as const) {
    list = next
    await refresh('m3u_url')
    // A series without a remake in the list is stored without its year, so `listMarks` doesn't find its key.
    expect((await listMarks()).map((mark) => mark.replace('undefined', '1978')).sort()).toEqual(expected)
  }
  list = changes.ids(young)
  await refresh('m3u_url')
  expect(await listMarks()).not.toContain('undefined favourite')
})

test.each(['m3u_url', 'xtream'] as const)(
  'episodes keep their marks when seasons are numbered anew (%s)',
  async (kind) => {
    await addPlaylist(kind, first)
    await write(useMuch)
    const marks = await listMarks()
    // The second season becomes the end of the first one.
    const series = first.series.map((one, i) => {
      const episodes = one.episodes.map((episode) =>
        episode.season === 1 ? episode : { ...episode, season: 1, number: episode.number + 6 },
      )
      return i === 1 ? { ...one, episodes } : one
    })
    list = { ...first, series }
    await refresh(kind)
    expect(await listMarks()).toEqual(marks)
  },
)

test.each([
  ['leaves two of its three categories', [['Drama']]],
  ['is missing for a while', [[], ['New', 'Crime', 'Drama']]],
])('episodes that an earlier version stored for each category stay begun when their series %s', async (_, next) => {
  const inGroups = (groups: string[]) => ({
    ...first,
    series: groups.flatMap((group) => first.series.map((one) => ({ ...one, group }))),
  })
  await addPlaylist('m3u_url', inGroups(['New', 'Crime', 'Drama']))
  await write(`
    INSERT INTO episodes (playlist_id, series_id, provider_episode_id, season_number, episode_number, title, stream_url)
      SELECT e.playlist_id, copy.id, provider_episode_id, season_number, episode_number, title, stream_url
      FROM episodes e JOIN series own ON own.id = series_id JOIN series copy ON copy.name = own.name AND copy.id <> own.id;
    INSERT INTO watch_progress
      SELECT 1, 'episode', id, provider_episode_id, 50, 99, 1 FROM episodes WHERE episode_number % 2 = series_id % 3`)
  const marks = await listMarks()
  for (const groups of next) {
    list = inGroups(groups)
    await refresh('m3u_url')
  }
  expect(await listMarks()).toEqual(marks)
})

test.each(['m3u_url', 'xtream'] as const)(
  'half of the list is missing on the day on which all numbers change (%s)',
  async (kind) => {
    await addPlaylist(kind, first)
    await write(useMuch)
    const marks = await listMarks()
    for (list of [changes.half(changes.ids(first)), changes.ids(first)]) await refresh(kind)
    expect(sameInAllCategories(await listMarks())).toEqual(sameInAllCategories(marks))
  },
)

test('hidden categories stay hidden under other names', async () => {
  await addPlaylist('m3u_url', first)
  await write('UPDATE categories SET is_hidden = 1 WHERE id % 2 = 0')
  const listHidden = async () => (await query('SELECT name FROM categories WHERE is_hidden ORDER BY name')).flat()
  const hidden = await listHidden()
  list = changes.groups(first)
  await refresh('m3u_url')
  expect((await listHidden()).map((name) => [...(name as string)].reverse().join('')).sort()).toEqual(hidden)
})

test.each(['m3u_url', 'xtream'] as const)('what was stored under escaped names keeps its marks (%s)', async (kind) => {
  const withNames = (from: ProviderList, change: (name: string) => string): ProviderList => {
    const called = <E extends Entry>(entry: E, i: number): E => {
      const [name, group] = i % 3 > 0 ? [entry.name, entry.group] : [`L'été & ${entry.name}`, `Kids & ${entry.group}`]
      return { ...entry, name: change(name), group: change(group) }
    }
    const { channels, movies, series } = from
    return { ...from, channels: channels.map(called), movies: movies.map(called), series: series.map(called) }
  }
  const escape = (name: string) => name.replaceAll('&', '&amp;').replaceAll("'", '&#39;').replaceAll('é', '&eacute;')
  await addPlaylist(
    kind,
    withNames(first, (name) => escape(escape(name))),
  )
  // Earlier versions of the program stored names with escapes such as "&amp;".
  list = withNames(first, escape)
  await write(useMuch)
  await write('UPDATE categories SET is_hidden = 1 WHERE id % 2 = 0')
  const listHidden = () => query('SELECT id FROM categories WHERE is_hidden ORDER BY id')
  const [marks, hidden] = [await listMarks(), await listHidden()]
  list = withNames(changes.ids(first), escape)
  await refresh(kind)
  list = withNames(changes.ids(first), (name) => name)
  expect(await listMarks()).toEqual(marks)
  expect(await listHidden()).toEqual(hidden)
})

test('what was stored under Chinese names that were taken for Cyrillic keeps its marks', async () => {
  /** Writes names in other letters, each of which has two bytes. */
  const withLetters = (encoding: string): ProviderList => {
    const decoder = new TextDecoder(encoding)
    const change = (text: string) =>
      text.replaceAll(/[^ -@]/g, (letter) => {
        const number = letter.charCodeAt(0) % 64
        return decoder.decode(Uint8Array.of(0xb0 + (number >> 2), 0xc0 + number))
      })
    const called = <E extends Entry>(entry: E): E => ({
      ...entry,
      name: change(entry.name),
      group: change(entry.group),
    })
    const { channels, movies, series } = first
    return { ...first, channels: channels.map(called), movies: movies.map(called), series: series.map(called) }
  }
  await addPlaylist('m3u_url', withLetters('windows-1251'))
  await write(useMuch)
  await write('UPDATE categories SET is_hidden = 1 WHERE id % 2 = 0')
  const listHidden = () => query('SELECT id FROM categories WHERE is_hidden ORDER BY id')
  const [marks, hidden] = [await listMarks(), await listHidden()]
  list = withLetters('gbk')
  await refresh('m3u_url')
  expect((await query('SELECT name FROM channels LIMIT 1'))[0]![0]).toMatch(/\p{Script=Han}/u)
  expect(await listMarks()).toEqual(marks)
  expect(await listHidden()).toEqual(hidden)
})

test('what was stored under names with their attributes keeps its marks', async () => {
  await addPlaylist('m3u_url', first)
  await write(useMuch)
  const marks = await listMarks()
  await write(`
    UPDATE channels SET name = 'tvg-id="a" group-title="News, live",' || name, category_id = NULL,
      provider_stream_id = 'm3u:' || id;
    UPDATE movies SET title = 'group-title="Films",' || title`)
  await refresh('m3u_url')
  expect(await listMarks()).toEqual(marks)
})

test('in an account that is numbered anew, the user goes on with the same episode', async () => {
  await addPlaylist('xtream', first)
  await write(`INSERT INTO watch_progress
    SELECT 1, 'episode', id, provider_episode_id, 50, 99, 1 FROM episodes WHERE id = 15`)
  const marks = await listMarks()
  list = changes.ids(first)
  // Only the list of series is refreshed. `refresh` would also open their pages, which brings all episodes.
  await importXtreamSeries(runtime, playlistFromRow((await runtime.database.playlists.findPlaylistRow(1))!))
  expect(await listMarks()).toEqual(marks)
})

test('each episode comes in two languages, and all have new numbers', async () => {
  const withNumbers = (numberOf: (old: number) => number): ProviderList => {
    const series = first.series.map((one) => ({
      ...one,
      episodes: one.episodes.flatMap((episode) =>
        ['English', 'French'].map((language, i) => {
          const title = `Part ${episode.number} ${language}`
          return { ...episode, key: episode.key + language, id: numberOf(episode.id * 2 + i), title }
        }),
      ),
    }))
    return { ...first, series }
  }
  await addPlaylist(
    'xtream',
    withNumbers((id) => id),
  )
  await write(useMuch)
  const marks = await listMarks()
  list = withNumbers((id) => (id * 7919) % 10_007)
  await refresh('xtream')
  expect(await listMarks()).toEqual(marks)
})

test.each(['m3u_url', 'xtream'] as const)(
  'series in three categories are missing while all numbers change, and their episodes stay begun (%s)',
  async (kind) => {
    const inThree = (from: ListedSeries[], move = 0): ProviderList => {
      const moved = from.map(({ episodes, ...one }) => {
        return { ...one, episodes: episodes.map((episode) => ({ ...episode, id: episode.id + move })) }
      })
      return { ...first, series: ['New', 'Crime', 'Drama'].flatMap((group) => moved.map((one) => ({ ...one, group }))) }
    }
    await addPlaylist(kind, inThree(first.series))
    await write(`INSERT INTO watch_progress
      SELECT 1, 'episode', id, provider_episode_id, id, 9999, 1 FROM episodes WHERE id % 7 = 0`)
    const marks = await listMarks()
    const others = first.series.slice(2)
    for (list of [inThree(others), inThree(others, 5000), inThree(first.series, 5000)]) await refresh(kind)
    expect(await listMarks()).toEqual(marks)
  },
)

test('a film, series or channel in two categories has one heart and one place, whatever "New" lists', async () => {
  const { channels, movies, series, watchProgress, search } = runtime.database
  const plain = providerList(120, 60, 20)
  for (const channel of plain.channels) channel.name += ` ${channel.id}`
  const inOne = <E extends Entry>(entries: E[]) => entries.filter(({ group }) => group !== 'Best of')
  /**
   * The category "New" stands on top. It holds every tenth entry, different ones each day. On some days, the second
   * half of the list is missing.
   */
  const ofDay = (day: number): ProviderList => {
    const withNew = <E extends Entry>(entries: E[]): E[] => {
      const all = inOne(entries).slice(0, day % 4 === 3 ? entries.length / 2 : undefined)
      const listed = [
        ...all.filter((_, i) => (i + day * 3) % 10 === 0).map((one) => ({ ...one, group: 'New' })),
        ...all,
      ]
      return day < 7 ? listed : listed.map((one) => ({ ...one, id: (one.id * 7919) % 100_003 }))
    }
    const { channels, movies, series } = plain
    return { ...plain, channels: withNew(channels), movies: withNew(movies), series: withNew(series) }
  }
  const idsOf = async (table: string, name: string) => {
    const rows = await query(`SELECT id, ${table === 'movies' ? 'title' : 'name'} FROM ${table} ORDER BY id`)
    return rows.filter(([, own]) => own === name).map(([id]) => id as number)
  }
  const placeOf = (kind: 'movie' | 'episode', contentId: number, providerId: string, positionMs: number) =>
    watchProgress.saveProgress({ playlistId: 1, kind, contentId, providerId, positionMs, durationMs: 9999 })

  await addPlaylist('xtream', ofDay(0))
  const hearts = { channels: new Set<string>(), movies: new Set<string>(), series: new Set<string>() }
  const places = new Map<string, number>()
  for (let day = 1; day <= 10; day++) {
    for (const [kind, dao] of Object.entries({ channels, movies, series })) {
      const marked = hearts[kind as keyof typeof hearts]
      // Changes favourites: in "New", in an entry's other category, and in an entry's only one.
      const listed = list[kind as keyof typeof hearts]
      for (const { name } of [
        listed[day % 2]!,
        listed.findLast((one) => one.name === listed[2]!.name)!,
        listed.at(-day)!,
      ]) {
        const isHeart = !marked.delete(name)
        if (isHeart) marked.add(name)
        await dao.setFavorite((await idsOf(kind, name)).at(day % 2 ? 0 : -1)!, isHeart)
      }
    }
    const film = list.movies[0]!
    await placeOf('movie', (await idsOf('movies', film.name)).at(day % 2 ? 0 : -1)!, `${film.id}`, day)
    places.set(film.name, day)
    const show = list.series[0]!
    const showId = (await idsOf('series', show.name)).at(day % 2 ? 0 : -1)!
    await enrichSeries(runtime, showId)
    const [episode] = await runtime.database.episodes.listSeriesEpisodes(showId)
    await placeOf('episode', episode!.id, `${show.episodes[0]!.id}`, day)
    places.set(show.name, day)

    list = ofDay(day)
    const playlist = playlistFromRow((await runtime.database.playlists.findPlaylistRow(1))!)
    for (const importKind of [importXtreamLive, importXtreamMovies, importXtreamSeries])
      await importKind(runtime, playlist)
    const present = (kind: keyof typeof hearts) => new Set(list[kind].map(({ name }) => name))
    const begun = (kind: 'movies' | 'series') => [...places].filter(([name]) => present(kind).has(name)).toSorted()
    const listed = async (rows: Promise<Iterable<{ title: string; positionMs: number }>>) =>
      [...(await rows)].map(({ title, positionMs }) => [title, positionMs]).toSorted()
    expect(await listed(watchProgress.listMoviesInProgress(1, [])), `films on day ${day}`).toEqual(begun('movies'))
    expect(await listed(watchProgress.listEpisodesInProgress(1, [])), `series on day ${day}`).toEqual(begun('series'))
    const namesOf = async (rows: Promise<Iterable<{ title: string } | { name: string }>>) =>
      [...(await rows)].map((row) => ('title' in row ? row.title : row.name)).toSorted()
    for (const [kind, dao] of Object.entries({ channels, movies, series })) {
      const expected = [...hearts[kind as 'movies'].intersection(present(kind as 'movies'))].toSorted()
      expect(await namesOf(dao.listFavorites(1, [])), `favourite ${kind} on day ${day}`).toEqual(expected)
    }
    const newest = await namesOf(movies.listNewestTitles(1, [], 20))
    expect([newest.length, new Set(newest).size]).toEqual([20, 20])
    for (const { name } of list.movies.slice(0, 6)) {
      expect((await namesOf(search.searchMovies(1, name, []))).filter((found) => found === name)).toEqual([name])
      for (const id of await idsOf('movies', name)) {
        expect(await watchProgress.findPosition(1, 'movie', id), `${name} on day ${day}`).toBe(places.get(name) ?? null)
      }
    }
  }
})
