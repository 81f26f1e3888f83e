import { playlistFromRow, type Channel, type Playlist, type Recording } from '../../../database/records.ts'
import type { WorkerDatabase } from '../../../platform/worker_database.ts'
import { resolveChannelPlayback } from '../../library/application/channel_playback.ts'
import type { OutcomeCode } from './outcome_text.ts'

export interface RecordingSource {
  readonly channel: Channel
  readonly playlist: Playlist
}

/** The channel as it is now: an import may have given it another row, or another address. Else the code that says why not. */
export async function findRecordingSource(
  database: WorkerDatabase,
  { id, playlistId, channelId, sourceKind, sourceKey }: Recording,
): Promise<RecordingSource | OutcomeCode> {
  let identity = sourceKind && sourceKey ? { kind: sourceKind, key: sourceKey } : null
  if (!identity && channelId === null) return 'failure_channel_deleted'
  const row = await database.playlists.findPlaylistRow(playlistId)
  if (!row) return 'failure_source_missing'
  const playlist = playlistFromRow(row)
  if (!identity) {
    const channel = await database.channels.findById(channelId!)
    if (!channel) return 'failure_source_missing'
    identity = resolveChannelPlayback(playlist, channel)
    if (!identity) return 'failure_source_unprovable'
  }
  if (identity.kind !== (playlist.kind === 'xtream' ? 'xtream' : 'm3u')) return 'failure_source_changed'
  const [channel, other] = await database.channels.findBySource(playlistId, identity.kind, identity.key)
  if (other) return 'failure_source_ambiguous'
  if (!channel) return identity.kind === 'm3u' ? 'failure_source_changed' : 'failure_source_missing'
  if (channel.id !== channelId) await database.recordings.setChannelIfPending(id, channel.id)
  return { channel, playlist }
}
