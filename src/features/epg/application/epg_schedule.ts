import { AppLogger } from '../../../core/log/logger.ts'
import type { EpgRefreshInterval } from '../../../core/settings/app_settings.ts'
import type { Remote } from '../../../platform/calls/peer.ts'
import type { BackgroundWorkService } from '../../../platform/contracts.ts'

const hourMs = 3_600_000

/** How old a guide may get; null when the user refreshes by hand. */
export const epgRefreshPeriodsMs: Record<EpgRefreshInterval, number | null> = {
  off: null,
  h6: 6 * hourMs,
  h12: 12 * hourMs,
  daily: 24 * hourMs,
}

/** The scheduler's name for the task that `refreshGuidesInBackground` runs. */
export const epgRefreshTask = 'qorvane.epgRefresh'
const epgRefreshWork = 'qorvane.epgRefresh.unique'

/** Tells the scheduler how often to refresh guides in the background, or to stop doing so. */
export async function applyEpgRefreshInterval(scheduler: Remote<BackgroundWorkService>, interval: EpgRefreshInterval) {
  const periodMs = epgRefreshPeriodsMs[interval]
  try {
    if (periodMs === null) await scheduler.cancelUniqueWork(epgRefreshWork)
    else {
      await scheduler.registerPeriodicWork({
        uniqueName: epgRefreshWork,
        taskName: epgRefreshTask,
        frequencySeconds: periodMs / 1000,
        needsNetwork: true,
      })
    }
  } catch (error) {
    AppLogger.warn(`background work: applyEpgRefreshInterval(${interval}) failed: ${String(error)}`)
  }
}
