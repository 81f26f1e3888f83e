/** What Xtream Codes servers tell of a single film or series. A blank text is no detail. */
import { isObject } from '../../../core/network/response_body.ts'
import type { XtreamCredentials } from '../../../database/records.ts'
import type { NewEpisode } from '../../../database/schema.ts'
import { XtreamFormatException } from '../import_errors.ts'
import { looseInt, looseString, readYear, streamAddresses, type Entry } from './xtream_answers.ts'

/** A detail that is missing leaves the stored one as it is. */
export function readVodInfo(answer: unknown) {
  const top = isObject(answer) ? answer : {}
  const info = isObject(top['info']) ? top['info'] : top
  return {
    ...readCredits(info),
    coverBigUrl: detail(info, 'cover_big', 'movie_image'),
    runtimeMin: readRuntime(info) ?? minutesIn(detail(info, 'episode_run_time', 'runtime')),
    youtubeTrailer: detail(info, 'youtube_trailer', 'youtubeTrailer'),
  }
}

export type XtreamEpisode = Omit<NewEpisode, 'playlistId' | 'seriesId'>

export function readSeriesInfo(answer: unknown, credentials: XtreamCredentials) {
  if (!isObject(answer)) throw new XtreamFormatException('expected JSON object for get_series_info')
  const addressOf = streamAddresses(credentials, 'series')
  const episodes = entriesBySeason(answer['episodes']).flatMap(
    ([season, entry]) => readEpisode(entry, season, addressOf) ?? [],
  )
  // An error of the provider's: taken at its word, it would delete all episodes.
  if (!isObject(answer['info']) && episodes.length === 0)
    throw new XtreamFormatException('get_series_info tells of no series')
  const info = isObject(answer['info']) ? answer['info'] : {}
  const details = {
    ...readCredits(info),
    coverBigUrl: detail(info, 'cover_big'),
    rating: detail(info, 'rating'),
    year: readYear(info) ?? undefined,
  }
  return { details, episodes }
}

/** By season, or as a list of episodes or of seasons. */
function entriesBySeason(value: unknown): [season: number, entry: Entry][] {
  const entriesOf = (list: unknown, season: (entry: Entry) => number) =>
    (Array.isArray(list) ? list : [list]).filter(isObject).map((entry): [number, Entry] => [season(entry), entry])
  const ownOr = (season: number) => (entry: Entry) => looseInt(entry, 'season') ?? season
  if (Array.isArray(value))
    return value.flatMap((item, index) => entriesOf(item, ownOr(Array.isArray(item) ? index : 1)))
  if (!isObject(value)) return []
  return Object.entries(value).flatMap(([key, list]) =>
    /^-?\d+$/.test(key) && Array.isArray(list) ? entriesOf(list, () => Number(key)) : [],
  )
}

function readEpisode(
  entry: Entry,
  seasonNumber: number,
  addressOf: (id: string, extension: string) => string,
): XtreamEpisode | null {
  const info = isObject(entry['info']) ? entry['info'] : {}
  const id = looseString(entry, 'id')
  const title = looseString(entry, 'title')
  const episodeNumber = looseInt(entry, 'episode_num') ?? looseInt(entry, 'episode_number')
  if (!id || title === null || episodeNumber === null) return null
  const containerExtension = detail(entry, 'container_extension') ?? detail(info, 'container_extension')
  return {
    providerEpisodeId: id,
    seasonNumber,
    episodeNumber,
    title,
    plot: detail(info, 'plot', 'description'),
    runtimeMin: readRuntime(info),
    thumbnailUrl: detail(info, 'movie_image') ?? detail(entry, 'movie_image'),
    containerExtension,
    airDate: detail(info, 'air_date') ?? detail(entry, 'air_date'),
    streamUrl: addressOf(id, containerExtension ?? 'mp4'),
  }
}

function readCredits(info: Entry) {
  return {
    plot: detail(info, 'plot', 'description'),
    cast: detail(info, 'cast', 'actors'),
    director: detail(info, 'director'),
    genre: detail(info, 'genre'),
  }
}

/** The first of them that says something. */
function detail(entry: Entry, ...keys: string[]): string | undefined {
  return keys.map((key) => looseString(entry, key)).find((text) => text?.trim()) ?? undefined
}

function readRuntime(info: Entry): number | undefined {
  const seconds = looseInt(info, 'duration_secs') ?? 0
  return (seconds > 0 && Math.round(seconds / 60)) || undefined
}

/** Of "105", "105 min", "1h 45min" and "01:45:00". */
function minutesIn(text = ''): number | undefined {
  const [, hours, minutes] = /(\d+)\s*(?:h\D*|:)(\d*)/i.exec(text) ?? [undefined, 0, /\d+/.exec(text)?.[0]]
  return Number(hours) * 60 + Number(minutes ?? 0) || undefined
}
