/**
 * Realistic lists of a provider, and the changes that providers make between two refreshes. Each entry has a key that
 * outlives every change, so that tests can tell where a mark belongs.
 */
export interface Entry {
  key: string
  name: string
  id: number
  group: string
}
export interface ListedChannel extends Entry {
  guideId: string
}
export interface ListedSeries extends Entry {
  episodes: { key: string; season: number; number: number; id: number; title?: string }[]
}
export interface ProviderList {
  password: string
  channels: ListedChannel[]
  movies: Entry[]
  series: ListedSeries[]
}

const qualities = ['HD', 'FHD', '4K', 'SD']
const stations = ['Sport', 'News', 'Kino', 'Première Étoile', 'Arena Sport', 'الميناء', 'Ñandú TV', 'M6+']
const countries = ['UK: ', 'FR| ', '', 'DE - ']
const titles = ['Castle', 'The Island', 'Le dernier train', 'Stars', 'Hotel', 'القلعة', 'One Summer']
const endings = ['at Dawn', 'in Winter', 'du Nord', '& the Sea', '3', '']

/** Makes a provider's lists. Channels come in several qualities and countries, and some names several times. */
export function providerList(channels: number, movies: number, series: number): ProviderList {
  const list = withoutRepeats(channels, movies, series)
  // Some entries stand in a second category, too.
  const repeated = <E extends Entry>(entries: E[]) =>
    entries.filter((_, i) => i % 9 === 5).map((entry) => ({ ...entry, key: `${entry.key}'`, group: 'Best of' }))
  return {
    ...list,
    channels: [...list.channels, ...repeated(list.channels)],
    movies: [...list.movies, ...repeated(list.movies)],
  }
}

function withoutRepeats(channels: number, movies: number, series: number): ProviderList {
  return {
    password: 'old',
    channels: Array.from({ length: channels }, (_, i) => {
      const group = Math.floor(i / 40)
      const country = countries[group % countries.length]!
      const number = Math.floor(i / 160) + 1
      const [station, quality] = [stations[Math.floor((i % 40) / 5)]!, qualities[i % 5]]
      const isEvent = i % 40 > 36
      return {
        key: `c${i}`,
        // The fifth channel of each station has the name of the first, but a stream of its own.
        name: isEvent ? `${country}Event` : `${country}${station} ${number} ${quality ?? 'HD'}`,
        id: 1000 + i,
        group: `${country}Group ${group}`,
        guideId: isEvent || group % 2 === 0 ? '' : `${station}${number}.${group}`.replaceAll(' ', ''),
      }
    }),
    movies: Array.from({ length: movies }, (_, i) => {
      const title = [titles[i % 7], endings[Math.floor(i / 7) % 6]].filter(Boolean).join(' ')
      return {
        key: `m${i}`,
        name: `${title} (${1980 + Math.floor(i / 42)})${i % 11 === 0 ? ' 4K' : ''}`,
        id: 50_000 + i,
        group: `Films ${i % 9}`,
      }
    }),
    series: Array.from({ length: series }, (_, i) => ({
      key: `s${i}`,
      name: `${titles[i % 7]} ${endings[Math.floor(i / 7) % 5]} ${Math.floor(i / 35) || ''}`.trim(),
      id: 200 + i,
      group: `Shows ${i % 4}`,
      episodes: Array.from({ length: 12 }, (_, j) => ({
        key: `s${i}e${j}`,
        season: j < 6 ? 1 : 2,
        number: (j % 6) + 1,
        id: 90_000 + i * 12 + j,
      })),
    })),
  }
}

type Change = (list: ProviderList) => ProviderList

/** Changes each entry by one rule. */
const each =
  (change: <E extends Entry>(entry: E) => E): Change =>
  (list) => ({
    ...list,
    channels: list.channels.map(change),
    movies: list.movies.map(change),
    series: list.series.map(change),
  })
/** Changes each of the lists by one rule. */
const all =
  (change: <E extends Entry>(entries: E[]) => E[]): Change =>
  (list) => ({ ...list, channels: change(list.channels), movies: change(list.movies), series: change(list.series) })

const shuffled = <E extends Entry>(entries: E[]) =>
  entries
    .map((entry, i) => [((i + 1) * 7919) % 10_007, entry] as const)
    .toSorted(([a], [b]) => a - b)
    .map(([, entry]) => entry)

export const changes = {
  password: (list) => ({ ...list, password: 'new' }),
  ids: (list) => {
    const moved = each((entry) => ({ ...entry, id: entry.id + 1 }))(list)
    const series = moved.series.map((one) => ({
      ...one,
      episodes: one.episodes.map((episode) => ({ ...episode, id: episode.id + 1 })),
    }))
    return { ...moved, series }
  },
  prefix: each((entry) => ({ ...entry, name: `FR: ${entry.name}` })),
  groups: each((entry) => ({ ...entry, group: [...entry.group].reverse().join('') })),
  order: all(shuffled),
  variants: (list) => ({
    ...list,
    channels: list.channels.flatMap((channel, i) => {
      const plain = channel.name.replace(/ (HD|FHD|4K|SD)$/, '')
      return i % 5 !== 0 || plain === channel.name
        ? [channel]
        : [{ ...channel, key: `${channel.key}+`, name: `${plain} HEVC`, id: 20_000 + i }, channel]
    }),
  }),
  half: all((entries) => entries.slice(0, Math.ceil(entries.length / 2))),
  notice: all((entries) => [
    { ...entries[0]!, key: 'notice', name: 'Subscription expired – please renew', episodes: [] },
  ]),
} satisfies Record<string, Change>

const folders = { channels: 'live', movies: 'movie', series: 'series' } as const
export const addressOf = (list: ProviderList, kind: keyof typeof folders, id: number) =>
  `http://host/${folders[kind]}/me/${list.password}/${id}.${kind === 'channels' ? 'ts' : 'mp4'}`

export function m3uOf(list: ProviderList): string {
  const entry = (group: string, guideId: string, name: string, address: string) =>
    `#EXTINF:-1 tvg-id="${guideId}" group-title="${group}",${name}\n${address}\n`
  return [
    '#EXTM3U\n',
    ...list.channels.map(({ group, guideId, name, id }) =>
      entry(group, guideId, name, addressOf(list, 'channels', id)),
    ),
    ...list.movies.map(({ group, name, id }) => entry(group, '', name, addressOf(list, 'movies', id))),
    ...list.series.flatMap(({ group, name, episodes }) =>
      episodes.map(({ season, number, id }) =>
        entry(group, '', `${name} S0${season}E0${number}`, addressOf(list, 'series', id)),
      ),
    ),
  ].join('')
}

/** The answer of an account's server to one action. */
export function accountAnswers(list: ProviderList, action: string, seriesId: number): unknown {
  const [, , what] = action.split('_')
  const entries = { live: list.channels, vod: list.movies, series: list.series }[action.split('_')[1]!] ?? []
  const groups = [...new Set(entries.map(({ group }) => group))]
  if (what === 'categories') return groups.map((name, i) => ({ category_id: i + 1, category_name: name }))
  if (what === 'info') {
    const episodes = list.series.find(({ id }) => id === seriesId)?.episodes ?? []
    const items = episodes.map(({ id, season, number, title = `Episode ${number}` }) => ({
      id,
      season,
      episode_num: number,
      title,
    }))
    return { info: {}, episodes: items }
  }
  return entries.map(({ name, id, group, ...more }) => ({
    name,
    stream_id: id,
    series_id: id,
    category_id: groups.indexOf(group) + 1,
    epg_channel_id: 'guideId' in more ? more.guideId : '',
  }))
}
