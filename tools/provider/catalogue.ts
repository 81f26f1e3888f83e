import { liveGroups, movieGroups, seriesGroups, words, type Language } from './words.ts'

export interface CatalogueSize {
  channels: number
  movies: number
  series: number
  /** Channels with a higher number have no guide, since the guide of a large list would fill the disk. */
  guideChannels: number
}

/** How many channels the provider has unless it is told otherwise. */
export const usualChannels = 80

export interface Category {
  id: string
  name: string
}

interface Item {
  id: number
  name: string
  category: Category
  language: Language
}

export interface Channel extends Item {
  /** The guide's id for the channel, which its HD, FHD and 4K forms have in common. */
  guideId: string | undefined
  archiveDays: number
}

export interface Film extends Item {
  year: number
  extension: 'mp4' | 'mkv'
  plot: string
  genre: string
  people: string[]
}

export interface Episode {
  id: number
  season: number
  number: number
}

const qualities = ['HD', '4K', 'FHD', 'SD']

/** Each item is worked out from its number, so that a list of any length takes no memory. */
export class Catalogue {
  readonly size: CatalogueSize

  constructor(size: CatalogueSize) {
    this.size = size
  }

  liveCategories = () => categories(this.size.channels, liveGroups)
  movieCategories = () => categories(this.size.movies, movieGroups)
  seriesCategories = () => categories(this.size.series, seriesGroups)

  channels = () => all(this.size.channels, (id) => this.channel(id))
  movies = () => all(this.size.movies, (id) => this.movie(id))
  series = () => all(this.size.series, (id) => this.show(id))

  channel(id: number): Channel {
    const { group, category, index, copy } = place(id, this.size.channels, liveGroups, 8 * qualities.length)
    const station = index % 8
    const quality = Math.floor(index / 8) % qualities.length
    const guideNumber = id - quality * 8
    // Providers have no guide for some of their channels.
    const hasGuide = station !== 7 && guideNumber <= this.size.guideChannels
    return {
      id,
      name: [group.stations[station], copy, qualities[quality]].filter(Boolean).join(' '),
      category,
      language: group.language,
      guideId: hasGuide ? `${guideNumber}.${group.language}` : undefined,
      archiveDays: station % 2 === 0 ? 3 : 0,
    }
  }

  movie(id: number): Film {
    return film(id, this.size.movies, movieGroups)
  }

  show(id: number): Film {
    return film(id, this.size.series, seriesGroups)
  }

  episodes(seriesId: number): Episode[] {
    return [1, 2].flatMap((season) =>
      [1, 2, 3].map((number) => ({ id: seriesId * 100 + season * 10 + number, season, number })),
    )
  }
}

function film(id: number, count: number, groups: typeof movieGroups): Film {
  const { group, category, index, copy } = place(id, count, groups, 64)
  const { titleStarts, titleEnds, plots, genres, people } = words[group.language]
  return {
    id,
    name: [titleStarts[index % 8], titleEnds[(index + Math.floor(index / 8)) % 8], copy].filter(Boolean).join(' '),
    category,
    language: group.language,
    year: 1975 + ((id * 7) % 50),
    extension: id % 4 === 0 ? 'mkv' : 'mp4',
    plot: plots[id % plots.length]!,
    genre: genres[id % genres.length]!,
    people,
  }
}

/**
 * Finds an item's category, and its place there. `copy` is a number for the item's name once all `variants` are used up
 * and the names repeat, else empty.
 */
function place<G extends { name: string }>(id: number, count: number, groups: G[], variants: number) {
  const size = groupSize(count)
  const number = Math.floor((id - 1) / size)
  const index = (id - 1) % size
  const round = Math.floor(number / groups.length)
  const copy = round * Math.ceil(size / variants) + Math.floor(index / variants)
  return {
    group: groups[number % groups.length]!,
    category: category(number, groups),
    index,
    copy: copy > 0 ? String(copy + 1) : '',
  }
}

function categories(count: number, groups: { name: string }[]): Category[] {
  return Array.from({ length: Math.ceil(count / groupSize(count)) }, (_, number) => category(number, groups))
}

function category(number: number, groups: { name: string }[]): Category {
  const round = Math.floor(number / groups.length)
  return { id: String(number + 1), name: groups[number % groups.length]!.name + (round > 0 ? ` ${round + 1}` : '') }
}

function groupSize(count: number) {
  return Math.max(10, Math.ceil(Math.sqrt(count)))
}

function* all<T>(count: number, item: (id: number) => T): Generator<T> {
  for (let id = 1; id <= count; id++) yield item(id)
}
