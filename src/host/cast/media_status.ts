import type { CastMediaStatus } from '../../platform/contracts.ts'
import type { CastMessage } from './cast_channel.ts'

/** As receivers tell it. Most messages leave out what hasn't changed. */
export interface MediaStatus {
  mediaSessionId: number
  playerState: 'IDLE' | 'PLAYING' | 'PAUSED' | 'BUFFERING' | 'LOADING'
  idleReason?: 'CANCELLED' | 'INTERRUPTED' | 'FINISHED' | 'ERROR'
  currentTime?: number
  media?: { contentId?: string; metadata?: { title?: string; subtitle?: string; images?: { url: string }[] } }
}

/** None when nothing is loaded. */
export const mediaStatusIn = ({ status }: CastMessage) => (status as MediaStatus[] | undefined)?.[0]

export function shownStatus(status: MediaStatus, before: CastMediaStatus | null): CastMediaStatus {
  const { playerState, idleReason, currentTime, media } = status
  const { title = null, subtitle = null, images } = media?.metadata ?? {}
  const content = media
    ? { title, subtitle, imageAddress: images?.[0]?.url ?? null }
    : { title: before?.title ?? null, subtitle: before?.subtitle ?? null, imageAddress: before?.imageAddress ?? null }
  const states = { IDLE: 'idle', PLAYING: 'playing', PAUSED: 'paused', BUFFERING: 'busy', LOADING: 'busy' } as const
  return {
    ...content,
    state: states[playerState],
    isRefused: playerState === 'IDLE' && idleReason === 'ERROR',
    atSeconds: currentTime ?? before?.atSeconds ?? 0,
  }
}
