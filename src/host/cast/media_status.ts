import { isObject } from '../../core/network/response_body.ts'
import type { CastMediaStatus } from '../../platform/contracts.ts'
import type { CastMessage } from './cast_channel.ts'

/** A receiver's report on what it plays. Most messages leave out what hasn't changed. */
export interface MediaStatus {
  readonly mediaSessionId: number
  readonly playerState: string
  readonly idleReason: string | undefined
  readonly currentTime: number | undefined
  readonly contentId: string | undefined
  /** Undefined where the message leaves it out. */
  readonly content: Pick<CastMediaStatus, 'title' | 'subtitle' | 'imageAddress' | 'durationSeconds'> | undefined
}

/**
 * Reads a receiver's report; undefined when nothing is loaded. Anything in the network can pose as a receiver, so
 * values of the wrong type are left out.
 */
export function mediaStatusIn({ status }: CastMessage): MediaStatus | undefined {
  const told = Array.isArray(status) && status[0]
  if (!isObject(told)) return undefined
  const media = isObject(told.media) ? told.media : undefined
  const { title, subtitle, images } = isObject(media?.metadata) ? media.metadata : {}
  const [image] = Array.isArray(images) ? images : []
  return {
    mediaSessionId: typeof told.mediaSessionId === 'number' ? told.mediaSessionId : 0,
    playerState: textOf(told.playerState) ?? '',
    idleReason: textOf(told.idleReason),
    currentTime: numberOf(told.currentTime),
    contentId: textOf(media?.contentId),
    content: media && {
      title: textOf(title) ?? null,
      subtitle: textOf(subtitle) ?? null,
      imageAddress: textOf(isObject(image) && image.url) ?? null,
      durationSeconds: numberOf(media.duration),
    },
  }
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined)
const numberOf = (value: unknown) => (Number.isFinite(value) ? Number(value) : undefined)

const states = new Map<string, CastMediaStatus['state']>([
  ['IDLE', 'idle'],
  ['PLAYING', 'playing'],
  ['PAUSED', 'paused'],
])

export function shownStatus(status: MediaStatus, before: CastMediaStatus | null): CastMediaStatus {
  const { playerState, idleReason, currentTime, content } = status
  const { title = null, subtitle = null, imageAddress = null, durationSeconds } = content ?? before ?? {}
  return {
    title,
    subtitle,
    imageAddress,
    state: states.get(playerState) ?? 'busy',
    isRefused: playerState === 'IDLE' && idleReason === 'ERROR',
    atSeconds: currentTime ?? before?.atSeconds ?? 0,
    durationSeconds,
  }
}
