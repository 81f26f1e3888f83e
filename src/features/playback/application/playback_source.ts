import { isPlayableStreamAddress } from '../../../core/network/allowed_addresses.ts'
import type { ChannelProgramme } from '../../../database/epg_dao.ts'
import type { Channel, Episode, Movie, Playlist, Series, WatchProgressKey } from '../../../database/records.ts'
import type { RecordingRow } from '../../../database/schema.ts'
import { parseChannelNameTags } from '../../../core/text/channel_name_tags.ts'
import { channelHttpHeaders } from '../../library/application/channel_playback.ts'
import { archiveStepMs, buildCatchupUrl, CatchupUrlError } from '../data/catchup_address.ts'

/** Anything that can be played, with its records from the database. */
export type PlaybackSource = LiveChannelSource | CatchupSource | MovieSource | EpisodeSource | RecordingSource

export interface LiveChannelSource {
  readonly kind: 'live'
  readonly playlist: Playlist
  readonly channel: Channel
}
/** A past programme of a channel. */
export interface CatchupSource {
  readonly kind: 'catchup'
  readonly playlist: Playlist
  readonly channel: Channel
  readonly programme: ChannelProgramme
  /** The time zone of the times in the archive's addresses, if the server tells it. */
  readonly serverTimeZone?: string
}
export interface MovieSource {
  readonly kind: 'movie'
  readonly playlist: Playlist
  readonly movie: Movie
  readonly resumeAtMs?: number
}
export interface EpisodeSource {
  readonly kind: 'episode'
  readonly playlist: Playlist
  readonly series: Series
  readonly episode: Episode
  readonly resumeAtMs?: number
}
export interface RecordingSource {
  readonly kind: 'recording'
  readonly recording: RecordingRow
  readonly filePath: string
}

/** The row id of the channel, film, episode or recording. */
export function contentId(source: PlaybackSource): number {
  switch (source.kind) {
    case 'live':
    case 'catchup':
      return source.channel.id
    case 'movie':
      return source.movie.id
    case 'episode':
      return source.episode.id
    case 'recording':
      return source.recording.id
  }
}

export const isSameContent = (one: PlaybackSource, other: PlaybackSource) => contentKey(one) === contentKey(other)

/** The source's playlist. Null for a recording, which is kept when its playlist is deleted. */
export function playlistOf(source: PlaybackSource): Playlist | null {
  return source.kind === 'recording' ? null : source.playlist
}

export function channelOf(source: PlaybackSource): Channel | null {
  return source.kind === 'live' || source.kind === 'catchup' ? source.channel : null
}

/** The position in the programme at which `startingLater` begins. */
export const startsLaterByMs = (source: CatchupSource, byMs: number) =>
  startingLater(source, byMs).programme.start.getTime() - source.programme.start.getTime()

/**
 * The programme without its first `byMs`. It begins somewhat earlier if the archive's addresses can't express that
 * time, and keeps at least its last minute.
 */
export function startingLater(source: CatchupSource, byMs: number): CatchupSource {
  const { start, stop } = source.programme
  const stepMs = archiveStepMs(source.playlist, source.channel)
  const wanted = Math.min(start.getTime() + byMs, stop.getTime() - minuteMs)
  const known = Math.max(Math.floor(wanted / stepMs) * stepMs, start.getTime())
  return { ...source, programme: { ...source.programme, start: new Date(known) } }
}

/**
 * The position at which to open a source for a jump from `fromMs` to `toMs`. An archive's addresses can't express every
 * position, so a jump forwards may lead slightly further. Null if no later position can be reached.
 */
export function reachableByOpening(source: PlaybackSource, fromMs: number, toMs: number): number | null {
  if (source.kind !== 'catchup' || toMs <= fromMs) return toMs
  const reachedMs = startsLaterByMs(source, toMs + archiveStepMs(source.playlist, source.channel) - 1)
  return reachedMs > fromMs ? reachedMs : null
}

const minuteMs = 60_000

/** The source's length if that is known before it opens, else 0. */
export function scheduledMs(source: PlaybackSource): number {
  return source.kind === 'catchup' ? source.programme.stop.getTime() - source.programme.start.getTime() : 0
}

/** The position at which a film or episode goes on. Null if the source starts at its beginning. */
export function resumePosition(source: PlaybackSource): number | null {
  return (source.kind === 'movie' || source.kind === 'episode') && source.resumeAtMs ? source.resumeAtMs : null
}

/** The key under which the position is stored. Null for all but films and episodes. */
export function watchProgressKey(source: PlaybackSource): WatchProgressKey | null {
  if (source.kind !== 'movie' && source.kind !== 'episode') return null
  const providerId = source.kind === 'movie' ? source.movie.providerStreamId : source.episode.providerEpisodeId
  return { playlistId: source.playlist.id, kind: source.kind, contentId: contentId(source), providerId }
}

export function sourceHeaders(source: PlaybackSource, address: string): Record<string, string> {
  return source.kind === 'recording' ? {} : channelHttpHeaders(source.playlist, channelOf(source), address)
}

/** The address to open. Throws `CatchupUrlError` if there is none that may be played. */
export function resolvePlaybackUrl(source: PlaybackSource): string {
  if (source.kind === 'recording') return `file://${source.filePath}`
  const address = streamAddress(source)
  if (!isPlayableStreamAddress(address)) throw new CatchupUrlError('Only addresses of network streams can be played')
  return address
}

export function isHlsAddress(address: string): boolean {
  const url = URL.parse(address)
  if (!url) return false
  const isM3u8 = (parameter: string) => url.searchParams.get(parameter)?.toLowerCase() === 'm3u8'
  return url.pathname.toLowerCase().endsWith('.m3u8') || isM3u8('type') || isM3u8('output')
}

function streamAddress(source: Exclude<PlaybackSource, RecordingSource>): string {
  switch (source.kind) {
    case 'live':
      return source.channel.streamUrl
    case 'catchup':
      return buildCatchupUrl(source.playlist, source.channel, source.programme, source.serverTimeZone)
    case 'movie':
      return source.movie.streamUrl
    case 'episode':
      return source.episode.streamUrl
  }
}

/** A text that identifies the channel, programme, film, episode or recording, even after its playlist was refreshed. */
export function contentKey(source: PlaybackSource): string {
  return JSON.stringify([source.kind, playlistOf(source)?.id, ...providerKeys(source)])
}

export function partsOfKey(key: string) {
  const [kind, playlistId, id] = JSON.parse(key) as [PlaybackSource['kind'], number | null, string | number]
  return { kind, playlistId, id }
}

function providerKeys(source: PlaybackSource): (string | number)[] {
  switch (source.kind) {
    // The row id, since channels with the same guide may share the provider's id.
    case 'live':
      return [source.channel.id]
    // The start, since a guide refresh gives programmes new ids.
    case 'catchup':
      return [source.channel.id, source.programme.start.getTime()]
    case 'movie':
      return [source.movie.providerStreamId]
    case 'episode':
      return [source.episode.providerEpisodeId]
    case 'recording':
      return [source.recording.id]
  }
}

export function sourceTraits(source: PlaybackSource): { title: string | null; subtitle: string | null } {
  switch (source.kind) {
    // Screens show a live channel's name, so it needs no title.
    case 'live':
      return { title: null, subtitle: null }
    case 'catchup':
      return { title: source.programme.title, subtitle: null }
    case 'movie':
      return { title: parseChannelNameTags(source.movie.title).displayName, subtitle: null }
    case 'episode': {
      const { series, episode } = source
      const season = String(episode.seasonNumber).padStart(2, '0')
      const number = String(episode.episodeNumber).padStart(2, '0')
      const place = `S${season}E${number}`
      const seriesTitle = parseChannelNameTags(series.name).displayName
      const title = parseChannelNameTags(episode.title).displayName
      return title ? { title, subtitle: `${seriesTitle} · ${place}` } : { title: seriesTitle, subtitle: place }
    }
    case 'recording': {
      const { programTitleAtRecordTime, channelNameAtRecordTime } = source.recording
      return { title: programTitleAtRecordTime ?? channelNameAtRecordTime, subtitle: channelNameAtRecordTime }
    }
  }
}
