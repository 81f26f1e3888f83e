/**
 * What Xtream Codes servers answer, made into records. Each panel has its own mix of numbers and texts for one and the
 * same value, so everything is read loosely, and an entry without id or name is left out.
 */
import { hasControls } from '../../../core/network/allowed_addresses.ts'
import { knownLimit } from '../../../core/network/connection_share.ts'
import { isObject } from '../../../core/network/response_body.ts'
import { decodeEntities, withoutControls } from '../../../core/text/entities.ts'
import type { XtreamCredentials } from '../../../database/records.ts'
import { accountEnd } from '../account_end.ts'
import { XtreamAuthException, XtreamFormatException } from '../import_errors.ts'

export interface XtreamUserInfo {
  expires: Date | null
  maxConnections: number | null
  activeConnections: number | null
  status: string | null
  trial: boolean | null
  username: string | null
  /** The time zone in which the server's archive reads times, such as "Europe/Paris". */
  timeZone: string | null
  /** The format of live streams that the server allows. */
  liveFormat: LiveFormat
}

export type LiveFormat = 'ts' | 'm3u8'

export interface XtreamCategory {
  categoryId: string
  name: string
}

/** Where an entry stands: in one category, and perhaps in others, too. */
export interface XtreamPlace {
  categoryId: string | null
  alsoIn: readonly string[]
}

interface XtreamStream extends XtreamPlace {
  streamId: string
  name: string
  streamUrl: string
  streamIcon: string | null
}

export interface XtreamLiveStream extends XtreamStream {
  tvArchive: boolean
  tvArchiveDays: number
  epgChannelId: string | null
}

export interface XtreamVodStream extends XtreamStream {
  containerExtension: string | null
  year: number | null
  rating: string | null
  added: Date | null
}

export interface XtreamSeriesItem extends XtreamPlace {
  seriesId: string
  name: string
  cover: string | null
  coverBig: string | null
  plot: string | null
  cast: string | null
  director: string | null
  genre: string | null
  year: number | null
  rating: string | null
  lastModified: Date | null
}

/** Fails with `XtreamAuthException` when the provider refuses the login. */
export function readXtreamUserInfo(answer: unknown): XtreamUserInfo {
  if (!isObject(answer)) throw new XtreamFormatException('expected JSON object for user_info response')
  const info = answer['user_info']
  if (!isObject(info)) throw new XtreamFormatException('user_info missing or wrong type')
  const [status, expires] = [looseString(info, 'status'), looseDate(info, 'exp_date')]
  // Some servers call the login of an ended account wrong. It isn't, so this doesn't fail.
  if (!looseBool(info, 'auth') && !accountEnd(status, null)) {
    throw new XtreamAuthException(looseString(info, 'message') ?? 'Provider rejected the credentials')
  }
  const trial = looseInt(info, 'is_trial')
  return {
    expires,
    maxConnections: knownLimit(looseInt(info, 'max_connections')),
    activeConnections: looseInt(info, 'active_cons'),
    status,
    trial: trial === null ? null : trial !== 0,
    username: looseString(info, 'username'),
    timeZone: readTimeZone(answer['server_info']),
    liveFormat: readLiveFormat(info['allowed_output_formats']),
  }
}

function readLiveFormat(allowed: unknown): LiveFormat {
  return Array.isArray(allowed) && allowed.includes('m3u8') && !allowed.includes('ts') ? 'm3u8' : 'ts'
}

/** Null if the server names no time zone, or an unknown one. */
function readTimeZone(server: unknown): string | null {
  const timeZone = isObject(server) ? looseString(server, 'timezone') : null
  try {
    return timeZone && new Intl.DateTimeFormat('en', { timeZone }).resolvedOptions().timeZone
  } catch {
    return null
  }
}

export function readXtreamCategories(answer: unknown): XtreamCategory[] {
  return readList(answer, 'categories', (entry) => {
    const categoryId = looseString(entry, 'category_id')
    const name = readText(entry, 'category_name')
    return categoryId && name !== null ? { categoryId, name } : null
  })
}

export function readXtreamLiveStreams(
  answer: unknown,
  credentials: XtreamCredentials,
  format: LiveFormat,
): XtreamLiveStream[] {
  const addressOf = streamAddresses(credentials, 'live')
  return readList(answer, 'get_live_streams', (entry) => {
    const stream = readStream(entry, (id) => addressOf(id, format))
    return (
      stream && {
        ...stream,
        tvArchive: looseBool(entry, 'tv_archive') ?? false,
        tvArchiveDays: looseInt(entry, 'tv_archive_duration') ?? 0,
        epgChannelId: readText(entry, 'epg_channel_id'),
      }
    )
  })
}

export function readXtreamVodStreams(answer: unknown, credentials: XtreamCredentials): XtreamVodStream[] {
  const addressOf = streamAddresses(credentials, 'movie')
  return readList(answer, 'get_vod_streams', (entry) => {
    const containerExtension = looseString(entry, 'container_extension')
    const stream = readStream(entry, (id) => addressOf(id, containerExtension ?? 'mp4'))
    return (
      stream && {
        ...stream,
        containerExtension,
        year: readYear(entry),
        rating: looseString(entry, 'rating'),
        added: looseDate(entry, 'added'),
      }
    )
  })
}

export function readXtreamSeries(answer: unknown): XtreamSeriesItem[] {
  return readList(answer, 'get_series', (entry) => {
    const seriesId = looseString(entry, 'series_id')
    const name = readText(entry, 'name')
    if (!seriesId || !name) return null
    return {
      seriesId,
      name,
      ...readPlace(entry),
      cover: looseAddress(entry, 'cover') ?? looseAddress(entry, 'stream_icon'),
      coverBig: looseAddress(entry, 'cover_big'),
      plot: readText(entry, 'plot') ?? readText(entry, 'description'),
      cast: readText(entry, 'cast') ?? readText(entry, 'actors'),
      director: readText(entry, 'director'),
      genre: readText(entry, 'genre'),
      year: readYear(entry),
      rating: looseString(entry, 'rating'),
      lastModified: looseDate(entry, 'last_modified'),
    }
  })
}

export type Entry = Record<string, unknown>

function readList<T>(answer: unknown, what: string, read: (entry: Entry) => T | null): T[] {
  // Servers answer a wrong login with account details instead of a list. Reading these throws the right error.
  if (isObject(answer) && 'user_info' in answer) readXtreamUserInfo(answer)
  // PHP writes a list with a gap in it as an object, whose keys are numbers.
  const elements: unknown = isObject(answer) && Object.keys(answer).every(isNumber) ? Object.values(answer) : answer
  if (!Array.isArray(elements)) throw new XtreamFormatException(`expected JSON array for ${what}`)
  const list: T[] = []
  for (const element of elements) {
    const item = isObject(element) && read(element)
    if (item) list.push(item)
  }
  return list
}

const isNumber = (key: string) => /^\d+$/.test(key)

/** Newer servers name several categories, and may leave the old field empty. */
function readPlace(entry: Entry): XtreamPlace {
  const categoryId = looseString(entry, 'category_id')
  const several = entry['category_ids']
  if (!Array.isArray(several) || (several.length < 2 && categoryId)) return { categoryId, alsoIn: nowhereElse }
  const ids = several.map(textOf).filter((id) => id !== null)
  return { categoryId: categoryId || (ids[0] ?? null), alsoIn: ids }
}
const nowhereElse: readonly string[] = []

function readStream(entry: Entry, addressOf: (id: string) => string): XtreamStream | null {
  const streamId = looseString(entry, 'stream_id')
  const name = readText(entry, 'name')
  if (!streamId || !name) return null
  return {
    streamId,
    name,
    streamUrl: looseAddress(entry, 'direct_source') || addressOf(streamId),
    ...readPlace(entry),
    streamIcon: looseAddress(entry, 'stream_icon'),
  }
}

/**
 * Makes a function that adds a stream's id and extension to "http://host/live/user/password/". That beginning is worked
 * out once for the whole list.
 */
export function streamAddresses({ host, username, password }: XtreamCredentials, folder: 'live' | 'movie' | 'series') {
  const url = new URL(host)
  // `URL` escapes what a path can't hold, but would take these characters for parts of the address.
  const segment = (text: string) => text.replace(/[%/\\]/g, encodeURIComponent)
  url.pathname = `/${folder}/${segment(username)}/${segment(password)}/`
  const start = url.href
  return (id: string, extension: string) => start + encodeURI(`${id}.${extension}`)
}

export function readYear(entry: Entry): number | null {
  return looseInt(entry, 'year') ?? yearFromDateText(entry, 'releaseDate') ?? yearFromDateText(entry, 'release_date')
}

function yearFromDateText(entry: Entry, key: string): number | null {
  const year = /^\d{4}/.exec(looseString(entry, key) ?? '')
  return year && Number(year[0])
}

/** Reads a text that people will see, without escapes such as "&amp;". Several names may come as a list. */
export function readText(entry: Entry, key: string): string | null {
  const value = entry[key]
  const text = Array.isArray(value) ? value.map(textOf).filter(Boolean).join(', ') || null : textOf(value)
  return text && withoutControls(decodeEntities(text))
}

export function looseAddress(entry: Entry, key: string): string | null {
  const address = textOf(entry[key])?.trim() ?? null
  return address !== null && hasControls(address) ? null : address
}

export function looseString(entry: Entry, key: string): string | null {
  return textOf(entry[key])
}

function textOf(value: unknown): string | null {
  // Cut texts may end with half a character, which can neither stand in an address nor be stored.
  if (typeof value === 'string') return value.toWellFormed()
  return typeof value === 'number' || typeof value === 'boolean' ? String(value) : null
}

export function looseInt(entry: Entry, key: string): number | null {
  const value = entry[key]
  const number = Math.trunc(
    typeof value === 'number' || (typeof value === 'string' && value.trim()) ? Number(value) : NaN,
  )
  // Numbers beyond the safe integers could be stored, but not read again.
  return Number.isSafeInteger(number) ? number : null
}

function looseBool(entry: Entry, key: string): boolean | null {
  const value = entry[key]
  if (typeof value === 'boolean') return value
  if (typeof value === 'number') return value !== 0
  if (typeof value !== 'string') return null
  if (value === '1' || /^true$/i.test(value)) return true
  return value === '0' || /^false$/i.test(value) ? false : null
}

/** Reads a date from seconds since 1970. Null for 0 and for impossible numbers. */
function looseDate(entry: Entry, key: string): Date | null {
  const seconds = looseInt(entry, key)
  const date = seconds === null || seconds <= 0 ? null : new Date(seconds * 1000)
  return date && !Number.isNaN(date.getTime()) ? date : null
}
