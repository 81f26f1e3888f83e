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

/** What a receiver or another program needs to play a source. Null if the source has no address that may be played. */
export function foreignStream(
  receiver: 'cast' | 'external player',
  source: PlaybackSource,
  positionMs: number,
): ForeignStream | null {
  const isFilm = source.kind !== 'live' && source.kind !== 'catchup'
  let address: string
  try {
    // The address of a past programme itself says where to begin.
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

/** The title that a receiver or another program shows with the stream. */
export function foreignTitle(source: PlaybackSource): string {
  const channel = channelOf(source)
  return channel ? normalisedTitle(channel).title : (sourceTraits(source).title ?? '')
}
