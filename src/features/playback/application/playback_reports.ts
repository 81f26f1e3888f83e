import { platform } from '../../../platform/services.ts'
import type { StreamFailure } from '../../../core/errors/stream_failure.ts'
import { recordError } from '../../../core/errors/error_log.ts'
import { AppLogger } from '../../../core/log/logger.ts'
import { state, type Container } from '../../../core/state/container.ts'
import { within } from '../../../core/state/within.ts'
import type { Channel } from '../../../database/records.ts'
import type { PlaybackStats } from '../player_engine.ts'

const probeTimeoutMs = 3000

/** The newest statistics of any player in which at least one value is known, for diagnostics. */
export const lastPlaybackStats = state<{ stats: PlaybackStats; at: Date } | null>('lastPlaybackStats', null)

export function keepLastStats(c: Container, stats: PlaybackStats) {
  if (Object.values(stats).some((value) => value !== null)) c.set(lastPlaybackStats, { stats, at: new Date() })
}

export interface PlaybackReport {
  readonly message: string
  /** A fixed word for the reason. `number` belongs to it, such as an HTTP status. */
  readonly code?: string
  readonly number?: number
  /** Null if the failure has nothing to do with a channel. */
  readonly channel?: Channel | null
}

/** Only logs a failure, for actions that the user doesn't wait for. */
export const warn = (what: string) => (error: unknown) => AppLogger.warn(what, error)

/** Writes an entry of the error log. */
export function reportPlaybackError(c: Container, { message, code, number, channel }: PlaybackReport) {
  recordError(c, {
    message,
    channelId: channel?.id ?? null,
    channelName: (channel && (channel.customName || channel.name)) ?? null,
    reasonKey: code,
    reasonNumber: number,
  }).catch(warn('error log record failed'))
}

/** Whether the internet can be reached, so that the user sees whether a failure is the provider's fault. */
export async function askForReachability(c: Container): Promise<StreamFailure['reachability']> {
  const answer = c.read(platform).networkHealth.probeOnce()
  const isReachable = await within(probeTimeoutMs, answer).catch(() => null)
  return isReachable === null ? 'unknown' : isReachable ? 'reachable' : 'unreachable'
}
