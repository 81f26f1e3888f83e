import {
  copyValidCustomHeaders,
  findCustomUserAgent,
  mergeHeaders,
  sourceRequestHeaders,
  type ProviderHeaders,
} from '../../../core/network/request_headers.ts'
import { xtreamStreamIdOrDerived } from '../../../database/channel_streams.ts'
import type { Channel, Playlist } from '../../../database/records.ts'

/** What identifies a channel even after an import has given it a new row. Recordings store it. */
export interface ChannelPlaybackIdentity {
  kind: 'xtream' | 'm3u'
  key: string
}

/** A channel's identity, or null if nothing tells it from others, or if it belongs to another playlist. */
export function resolveChannelPlayback(
  playlist: Pick<Playlist, 'id' | 'kind'>,
  channel: Pick<Channel, 'playlistId' | 'xtreamStreamId' | 'streamUrl'>,
): ChannelPlaybackIdentity | null {
  if (channel.playlistId !== playlist.id) return null
  const kind = playlist.kind === 'xtream' ? 'xtream' : 'm3u'
  const key = kind === 'xtream' ? xtreamStreamIdOrDerived(channel) : channel.streamUrl
  return key ? { kind, key } : null
}

/**
 * The headers for a request to a channel's stream. The channel's own win over the playlist's, and are sent to any host:
 * whoever set them meant this stream.
 */
export function channelHttpHeaders(
  playlist: ProviderHeaders,
  channel: Pick<Channel, 'customHeaders'> | null,
  address: string,
): Record<string, string> {
  const own: Record<string, string> = {}
  if (channel) copyValidCustomHeaders(own, channel.customHeaders)
  const userAgent = channel && findCustomUserAgent(channel.customHeaders)
  return mergeHeaders(sourceRequestHeaders(playlist, address), own, userAgent ? { 'User-Agent': userAgent } : {})
}
