import { storedServer } from '../core/network/server_address.ts'
import {
  playlists,
  type CategoryRow,
  type ChannelRow,
  type EpgProgramRow,
  type EpisodeRow,
  type EpgSourceRow,
  type MovieRow,
  type RecordingRow,
  type SeriesRow,
  type WatchProgressRow,
} from './schema.ts'
import { omit, type RecordOf } from './table.ts'

// The lists below hold the texts as the database stores them.

export const playlistKinds = ['xtream', 'm3u_url'] as const
export type PlaylistKind = (typeof playlistKinds)[number]

export const channelSortModes = ['defaultOrder', 'alphabetical', 'byCategory', 'manual'] as const
export type ChannelSortMode = (typeof channelSortModes)[number]

export const categoryKinds = ['live', 'vod', 'series'] as const
export type CategoryKind = (typeof categoryKinds)[number]

export type WatchProgressKind = 'movie' | 'episode'

export const recordingStatuses = ['pending', 'running', 'completed', 'failed', 'cancelled'] as const
export type RecordingStatus = (typeof recordingStatuses)[number]

/** The columns that lists of playlists read. The others change often, and only imports and refreshes use them. */
export const playlistColumns = omit(
  playlists,
  'm3uFilePath',
  'isIncomplete',
  'settledParts',
  'epgRefreshStartedAt',
  'activeEpgRevision',
  'purgeStartedAt',
)
export type StoredPlaylist = RecordOf<typeof playlistColumns>

export type Playlist = StoredPlaylist & { kind: PlaylistKind; sortMode: ChannelSortMode }
export type Category = CategoryRow & { kind: CategoryKind }
export type WatchProgress = WatchProgressRow & { kind: WatchProgressKind }
export type WatchProgressKey = Pick<WatchProgress, 'playlistId' | 'kind' | 'contentId' | 'providerId'>
export type Recording = RecordingRow & { status: RecordingStatus }

// Rows of channels, films, series and episodes have no texts that must be checked, so they serve as records themselves.
export type Channel = Omit<ChannelRow, 'nameFolded'>
export type Movie = Omit<MovieRow, 'nameFolded'>
export type Series = Omit<SeriesRow, 'nameFolded'>
export type Episode = EpisodeRow
export type EpgSource = EpgSourceRow
export type EpgProgram = Omit<EpgProgramRow, 'revision' | 'sourceId'>

export interface XtreamCredentials {
  host: string
  username: string
  password: string
}

export function playlistFromRow(row: StoredPlaylist): Playlist {
  return mended(row, {
    host: row.host && storedServer(row.host),
    kind: known(playlistKinds, row.kind) ?? 'm3u_url',
    sortMode: known(channelSortModes, row.sortMode) ?? 'defaultOrder',
  })
}

export function categoryFromRow(row: CategoryRow): Category {
  return mended(row, { kind: known(categoryKinds, row.kind) ?? 'live' })
}

export function recordingFromRow(row: RecordingRow): Recording {
  return mended(row, { status: known(recordingStatuses, row.status) ?? 'pending' })
}

/** Replaces fields of a row. Returns the row itself if it has them already, so that lists see that nothing changed. */
function mended<R extends object, F extends Partial<R>>(row: R, fields: F): R & F {
  const isSound = Object.entries(fields).every(([name, value]) => row[name as keyof R] === value)
  return isSound ? (row as R & F) : { ...row, ...fields }
}

function known<T extends string>(texts: readonly T[], text: string): T | undefined {
  return texts.find((candidate) => candidate === text)
}
