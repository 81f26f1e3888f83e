import { AppLogger } from '../../../core/log/logger.ts'
import { keyed, type Container } from '../../../core/state/container.ts'
import { untilData } from '../../../core/state/until_data.ts'
import type { CategoryKind, Playlist, WatchProgressKind } from '../../../database/records.ts'
import { appDatabase } from '../../../platform/services.ts'
import type { PlayerRouteArgs } from '../../locations.ts'
import { lockedCategoryIds } from '../../live/application/category_exclusion.ts'
import { selectPlaylist } from '../../playlists/application/playlist_selection.ts'
import { playlistWork } from '../../playlists/application/playlist_work.ts'
import { playlistList } from '../../playlists/application/playlist_state.ts'
import type { PlaybackSource, RecordingSource } from './playback_source.ts'

export function contentKind({ movieId, episodeId, recordingId, catchupProgrammeId }: PlayerRouteArgs) {
  if (movieId !== null) return 'movie'
  if (episodeId !== null) return 'episode'
  if (recordingId !== null) return 'recording'
  return catchupProgrammeId === null ? 'live' : 'catchup'
}

type CatalogueSource = Exclude<PlaybackSource, RecordingSource>

/**
 * What the address of a player page names. None when it is gone, hidden or locked: no link opens what no list shows. Its
 * playlist is the selected one from then on. All is read by id: lists may take long to come.
 */
export async function findContent(c: Container, args: PlayerRouteArgs, signal: AbortSignal) {
  const playlists = await untilData(c, playlistList, signal)
  const playlist = playlists?.find(({ id }) => id === args.playlistId)
  if (!playlist) return null
  // Before the lock is asked: it goes by this playlist's pattern.
  selectPlaylist(c, playlist.id)
  const [source, kind, categoryId] = (await findIn(c, playlist, args)) ?? [null]
  if (!source || categoryId === null) return source
  const locked = await untilData(c, lockedCategoryIds({ kind, playlistId: playlist.id }), signal)
  return locked?.has(categoryId) === false ? source : null
}

type Found = [source: CatalogueSource, kind: CategoryKind, categoryId: number | null]

async function findIn(c: Container, playlist: Playlist, args: PlayerRouteArgs): Promise<Found | null> {
  const { channels, movies, episodes, series, watchProgress } = c.read(appDatabase)
  const { itemId, movieId, episodeId, catchupProgrammeId } = args
  const resumeAtMs = async (kind: WatchProgressKind) =>
    args.resumeMs ?? (await watchProgress.findPosition(playlist.id, kind, itemId)) ?? undefined

  if (movieId !== null) {
    const movie = await movies.findMovieById(movieId)
    if (movie?.playlistId !== playlist.id) return null
    return [{ kind: 'movie', playlist, movie, resumeAtMs: await resumeAtMs('movie') }, 'vod', movie.categoryId]
  }
  if (episodeId !== null) {
    const episode = await episodes.findEpisodeById(episodeId)
    if (!episode) return null
    const whole = await series.findSeriesById(episode.seriesId)
    if (whole?.playlistId !== playlist.id) return null
    const resume = await resumeAtMs('episode')
    return [{ kind: 'episode', playlist, series: whole, episode, resumeAtMs: resume }, 'series', whole.categoryId]
  }
  const channel = await channels.findById(itemId)
  if (channel?.playlistId !== playlist.id || channel.isHidden) return null
  if (catchupProgrammeId === null) return [{ kind: 'live', playlist, channel }, 'live', channel.categoryId]
  const [programme, serverTimeZone] = await Promise.all([
    findProgramme(c, args),
    channel.tvArchive ? findServerTimeZone(c, playlist) : undefined,
  ])
  return programme && [{ kind: 'catchup', playlist, channel, programme, serverTimeZone }, 'live', channel.categoryId]
}

const longestWaitMs = 5000

/** Asked once in a run. A server that doesn't answer now gets the device's time. */
async function findServerTimeZone(c: Container, { id, kind }: Playlist): Promise<string | undefined> {
  if (kind !== 'xtream') return undefined
  const known = serverTimeZones(id)
  try {
    const late = new Promise<null>((resolve) => setTimeout(resolve, longestWaitMs, null))
    return (await Promise.race([c.read(known), late])) ?? undefined
  } catch (error) {
    AppLogger.warn(`the time zone of playlist ${id}'s archive isn't known: ${String(error)}`)
    c.invalidate(known)
    return undefined
  }
}

const serverTimeZones = keyed(
  'serverTimeZones',
  (ref, playlistId: number) => ref.read(playlistWork).findServerTimeZone(playlistId),
  { keepMs: Infinity },
)

/** A guide refresh gives programmes other ids: their channel and start are more certain. */
async function findProgramme(c: Container, args: PlayerRouteArgs) {
  const { playlistId, providerChannelId, catchupStart: start, catchupProgrammeId } = args
  const { epgProgrammes } = c.read(appDatabase)
  if (providerChannelId === null || !start) return epgProgrammes.findProgrammeById(catchupProgrammeId!)
  const soonAfter = new Date(start.getTime() + 1000)
  const found = await epgProgrammes.listChannelWindow(playlistId, providerChannelId, start, soonAfter)
  return found.find((programme) => programme.start.getTime() === start.getTime()) ?? null
}
