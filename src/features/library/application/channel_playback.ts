import {
  copyValidCustomHeaders,
  findCustomUserAgent,
  mergeHeaders,
  sourceRequestHeaders,
  type ProviderHeaders,
} from '../../../core/network/request_headers.ts'
import { xtreamStreamIdOrDerived } from '../../../database/channel_streams.ts'
import type { Channel, Playlist } from '../../../database/records.ts'

/** What stays the same about a channel when an import gives it a new row. Recordings store it. */
export interface ChannelPlaybackIdentity {
  kind: 'xtream' | 'm3u'
  key: string
}

/** None for a channel of another playlist, and for one that can't be told from others. */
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
 * What goes with a request for a stream. The channel's own headers win over the playlist's, and are sent wherever the stream is:
 * whoever set them knew.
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
