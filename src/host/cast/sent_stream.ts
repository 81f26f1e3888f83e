import type { CastContent, CastDevice } from '../../platform/contracts.ts'
import { printOf } from '../media/proven_logins.ts'
import type { MediaStatus } from './media_status.ts'

/** A stream that a receiver has from us. */
export interface SentStream {
  readonly device: CastDevice
  /** The session of the player on the receiver, which others may use too. */
  readonly sessionId: string
  /** Null until the receiver has answered. */
  readonly mediaSessionId: number | null
  /** Fingerprint of the stream's address, which may hold a login. */
  readonly print: string
  /** Tells the adult lock what plays, also after a crash. Files of earlier versions lack it. */
  readonly content?: CastContent
}

export function isOurs({ mediaSessionId, print }: SentStream, status: MediaStatus): boolean {
  const address = status.contentId
  const isSame = address !== undefined && printOf(address) === print
  if (mediaSessionId === null) return isSame
  return mediaSessionId === status.mediaSessionId && (isSame || address === undefined)
}
