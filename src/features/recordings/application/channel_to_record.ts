import { playlistFromRow, type Channel, type Playlist, type Recording } from '../../../database/records.ts'
import type { WorkerDatabase } from '../../../platform/worker_database.ts'
import { resolveChannelPlayback } from '../../library/application/channel_playback.ts'
import type { OutcomeCode } from './outcome_text.ts'

export interface ChannelToRecord {
  readonly channel: Channel
  readonly playlist: Playlist
}

/**
 * Finds a recording's channel as it is now: the row that was recorded, even if a refresh has given it another stream.
 * If the row is gone, it is the channel that now has the recorded stream. Returns a code if there is none.
 */
export async function findChannelToRecord(
  database: WorkerDatabase,
  { id, playlistId, channelId, sourceKind, sourceKey }: Recording,
): Promise<ChannelToRecord | OutcomeCode> {
  if (channelId === null && !(sourceKind && sourceKey)) return 'failure_channel_deleted'
  const row = await database.playlists.findPlaylistRow(playlistId)
  if (!row) return 'failure_source_missing'
  const playlist = playlistFromRow(row)
  const kept = channelId === null ? null : await database.channels.findById(channelId)
  if (kept) return resolveChannelPlayback(playlist, kept) ? { channel: kept, playlist } : 'failure_source_unprovable'
  if (!sourceKind || !sourceKey) return 'failure_source_missing'
  if (sourceKind !== (playlist.kind === 'xtream' ? 'xtream' : 'm3u')) return 'failure_source_changed'
  const [channel, other] = await database.channels.findBySource(playlistId, sourceKind, sourceKey)
  if (other) return 'failure_source_ambiguous'
  if (!channel) return sourceKind === 'm3u' ? 'failure_source_changed' : 'failure_source_missing'
  await database.recordings.setChannelIfPending(id, channel.id)
  return { channel, playlist }
}
