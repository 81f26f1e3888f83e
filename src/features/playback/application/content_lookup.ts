import { AppLogger } from '../../../core/log/logger.ts'
import { keyed, type Container } from '../../../core/state/container.ts'
import { untilData } from '../../../core/state/until_data.ts'
import { within } from '../../../core/state/within.ts'
import { recordingFromRow, type Playlist, type WatchProgressKind } from '../../../database/records.ts'
import { appDatabase } from '../../../platform/services.ts'
import type { PlayerRouteArgs } from '../../locations.ts'
import { findMask } from '../../library/application/category_exclusion.ts'
import { selectPlaylist } from '../../library/application/playlist_selection.ts'
import { playlistWork } from '../../catalogue/application/playlist_work.ts'
import { playlistList } from '../../library/application/playlist_state.ts'
import { isPlayable } from '../../library/application/recording.ts'
import { recordingMask } from '../../library/application/recording_list.ts'
import { entryOf, type CatalogueSource } from './content_lock.ts'
import type { PlaybackSource, RecordingSource } from './playback_source.ts'

export function contentKind({ movieId, episodeId, recordingId, catchupProgrammeId }: PlayerRouteArgs) {
  if (movieId !== null) return 'movie'
  if (episodeId !== null) return 'episode'
  if (recordingId !== null) return 'recording'
  return catchupProgrammeId === null ? 'live' : 'catchup'
}

/**
 * Finds the source that a player page's address names. Null if it is gone, hidden or locked, so that no link opens it.
 */
export function findContent(c: Container, args: PlayerRouteArgs, signal: AbortSignal): Promise<PlaybackSource | null> {
  return args.recordingId === null ? findInCatalogue(c, args, signal) : findRecording(c, args.recordingId, signal)
}

async function findRecording(c: Container, id: number, signal: AbortSignal): Promise<RecordingSource | null> {
  const row = await c.read(appDatabase).recordings.findById(id)
  const mask = await untilData(c, recordingMask, signal)
  if (!row?.filePath || !mask) return null
  const recording = recordingFromRow(row)
  if (mask(recording) || (recording.status === 'failed' && !isPlayable(recording))) return null
  return { kind: 'recording', recording, filePath: `documents/${row.filePath}` }
}

/** Finds a channel, film or episode, and selects its playlist. Reads rows by id, since lists may take long to come. */
async function findInCatalogue(c: Container, args: PlayerRouteArgs, signal: AbortSignal) {
  const playlists = await untilData(c, playlistList, signal)
  const playlist = playlists?.find(({ id }) => id === args.playlistId)
  if (!playlist) return null
  selectPlaylist(c, playlist.id)
  // Reads the entry and its mask (whether it is hidden or locked) at the same time, so that a channel opens sooner. An
  // episode has the mask of its series, which isn't known yet.
  const entry = args.episodeId === null && ({ kind: args.movieId === null ? 'live' : 'vod', id: args.itemId } as const)
  const [source, mask] = await Promise.all([findIn(c, playlist, args), entry && findMask(c, entry)])
  return source && (mask === false ? await findMask(c, entryOf(source)) : mask) === null ? source : null
}

async function findIn(c: Container, playlist: Playlist, args: PlayerRouteArgs): Promise<CatalogueSource | null> {
  const { channels, movies, episodes, series, watchProgress } = c.read(appDatabase)
  const { itemId, movieId, episodeId, catchupProgrammeId } = args
  const resumeAtMs = async (kind: WatchProgressKind) =>
    args.resumeMs ?? (await watchProgress.findPosition(playlist.id, kind, itemId)) ?? undefined

  if (movieId !== null) {
    const movie = await movies.findMovieById(movieId)
    if (movie?.playlistId !== playlist.id) return null
    return { kind: 'movie', playlist, movie, resumeAtMs: await resumeAtMs('movie') }
  }
  if (episodeId !== null) {
    const episode = await episodes.findEpisodeById(episodeId)
    if (!episode) return null
    const whole = await series.findShownCopy(episode.seriesId)
    if (whole?.playlistId !== playlist.id) return null
    return { kind: 'episode', playlist, series: whole, episode, resumeAtMs: await resumeAtMs('episode') }
  }
  const channel = await channels.findById(itemId)
  if (channel?.playlistId !== playlist.id || channel.isHidden) return null
  if (catchupProgrammeId === null) return { kind: 'live', playlist, channel }
  const [programme, serverTimeZone] = await Promise.all([
    findProgramme(c, args),
    channel.tvArchive ? findServerTimeZone(c, playlist) : undefined,
  ])
  return programme && { kind: 'catchup', playlist, channel, programme, serverTimeZone }
}

const longestWaitMs = 5000

/**
 * Finds the time zone of the provider's server, and keeps it until the program ends. Undefined if the server doesn't
 * answer: archive addresses then use the device's time zone.
 */
async function findServerTimeZone(c: Container, { id, kind, host }: Playlist): Promise<string | undefined> {
  if (kind !== 'xtream') return undefined
  const known = serverTimeZones({ id, host })
  try {
    return (await within(longestWaitMs, c.read(known))) ?? undefined
  } catch (error) {
    AppLogger.warn(`the time zone of playlist ${id}'s archive isn't known: ${String(error)}`)
    c.invalidate(known)
    return undefined
  }
}

const serverTimeZones = keyed(
  'serverTimeZones',
  (ref, { id }: Pick<Playlist, 'id' | 'host'>) => ref.read(playlistWork).findServerTimeZone(id),
  { keepMs: Infinity },
)

/** Finds the programme by channel and start, if the address names them: a guide refresh gives programmes new ids. */
async function findProgramme(c: Container, args: PlayerRouteArgs) {
  const { playlistId, providerChannelId, catchupStart: start, catchupProgrammeId } = args
  const { epgProgrammes } = c.read(appDatabase)
  if (providerChannelId === null || !start) return epgProgrammes.findProgrammeById(catchupProgrammeId!)
  const soonAfter = new Date(start.getTime() + 1000)
  const found = await epgProgrammes.listChannelWindow(playlistId, providerChannelId, start, soonAfter)
  return found.find((programme) => programme.start.getTime() === start.getTime()) ?? null
}
