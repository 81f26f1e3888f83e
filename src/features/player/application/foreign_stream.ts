import { normalisedTitle } from '../../../core/text/title.ts'
import type { ForeignStream } from '../../../platform/contracts.ts'
import {
  channelOf,
  playlistOf,
  resolvePlaybackUrl,
  sourceHeaders,
  sourceTraits,
  startingLater,
  type PlaybackSource,
} from './playback_source.ts'

/** What another player needs to go on with a source. Fails with `CatchupUrlError` when nobody may have its address. */
export function foreignStream(source: PlaybackSource, positionMs: number): ForeignStream {
  const isFilm = source.kind !== 'live' && source.kind !== 'catchup'
  return {
    // An archive begins where its address says.
    address: resolvePlaybackUrl(source.kind === 'catchup' ? startingLater(source, positionMs) : source),
    headers: sourceHeaders(source),
    title: foreignTitle(source),
    startSeconds: isFilm ? Math.floor(positionMs / 1000) : 0,
    connectionLimit: playlistOf(source)?.accountMaxConnections ?? null,
  }
}

/** What another player shows with it. */
export function foreignTitle(source: PlaybackSource): string {
  const channel = channelOf(source)
  return channel ? normalisedTitle(channel).title : (sourceTraits(source).title ?? '')
}
