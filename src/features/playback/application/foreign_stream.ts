import { AppLogger } from '../../../core/log/logger.ts'
import { normalisedTitle } from '../../../core/text/title.ts'
import type { ForeignStream } from '../../../platform/contracts.ts'
import { CatchupUrlError } from '../data/catchup_address.ts'
import {
  channelOf,
  playlistOf,
  resolvePlaybackUrl,
  sourceHeaders,
  sourceTraits,
  startingLater,
  type PlaybackSource,
} from './playback_source.ts'

/** What another player needs to go on with a source. None where it has no address that may be played. */
export function foreignStream(
  receiver: 'cast' | 'external player',
  source: PlaybackSource,
  positionMs: number,
): ForeignStream | null {
  const isFilm = source.kind !== 'live' && source.kind !== 'catchup'
  let address: string
  try {
    // An archive begins where its address says.
    address = resolvePlaybackUrl(source.kind === 'catchup' ? startingLater(source, positionMs) : source)
  } catch (error) {
    if (!(error instanceof CatchupUrlError)) throw error
    AppLogger.warn(`${receiver}: no URL for the active source: ${error.message}`)
    return null
  }
  return {
    address,
    headers: sourceHeaders(source, address),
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
