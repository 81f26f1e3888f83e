import type { Container } from '../../../core/state/container.ts'
import { playlistFromRow } from '../../../database/records.ts'
import { appDatabase } from '../../../platform/services.ts'
import { findMask } from '../../library/application/category_exclusion.ts'
import type { LiveChannelSource } from './playback_source.ts'

/** A channel as players want it; lists know less of theirs. None once it is gone or locked. */
export async function findLiveSource(c: Container, channelId: number): Promise<LiveChannelSource | null> {
  const { channels, playlists } = c.read(appDatabase)
  const channel = await channels.findById(channelId)
  const playlist = channel && (await playlists.findPlaylistRow(channel.playlistId))
  if ((await findMask(c, { kind: 'live', id: channelId })) === 'locked') return null
  return playlist ? { kind: 'live', channel, playlist: playlistFromRow(playlist) } : null
}
