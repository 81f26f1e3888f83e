import { platform } from '../../../platform/services.ts'
import type { StreamFailure } from '../../../core/errors/stream_failure.ts'
import { AppLogger } from '../../../core/log/logger.ts'
import { state, type Container } from '../../../core/state/container.ts'
import { within } from '../../../core/state/within.ts'
import type { PlaybackStats } from '../player_engine.ts'

const probeTimeoutMs = 3000

/** The newest statistics of any player in which at least one value is known, for diagnostics. */
export const lastPlaybackStats = state<{ stats: PlaybackStats; at: Date } | null>('lastPlaybackStats', null)

export function keepLastStats(c: Container, stats: PlaybackStats) {
  if (Object.values(stats).some((value) => value !== null)) c.set(lastPlaybackStats, { stats, at: new Date() })
}

/** Only logs a failure, for actions that the user doesn't wait for. */
export const warn = (what: string) => (error: unknown) => AppLogger.warn(what, error)

/** Whether the internet can be reached, so that the user sees whether a failure is the provider's fault. */
export async function askForReachability(c: Container): Promise<StreamFailure['reachability']> {
  const answer = c.read(platform).networkHealth.probeOnce()
  const isReachable = await within(probeTimeoutMs, answer).catch(() => null)
  return isReachable === null ? 'unknown' : isReachable ? 'reachable' : 'unreachable'
}
