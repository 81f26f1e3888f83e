import type { Container } from '../../../core/state/container.ts'
import { playlistFromRow } from '../../../database/records.ts'
import { appDatabase } from '../../../platform/services.ts'
import { findMask } from '../../library/application/category_exclusion.ts'
import type { LiveChannelSource } from './playback_source.ts'

/** A channel with all that a player needs, which is more than its row in a list holds. Null if it is gone or locked. */
export async function findLiveSource(c: Container, channelId: number): Promise<LiveChannelSource | null> {
  const { channels, playlists } = c.read(appDatabase)
  const [channel, mask] = await Promise.all([
    channels.findById(channelId),
    findMask(c, { kind: 'live', id: channelId }),
  ])
  if (!channel || mask === 'locked') return null
  const playlist = await playlists.findPlaylistRow(channel.playlistId)
  return playlist ? { kind: 'live', channel, playlist: playlistFromRow(playlist) } : null
}
