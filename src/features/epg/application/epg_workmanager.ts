import { AppLogger, logDebug } from '../../../core/log/logger.ts'
import { epgRefreshIntervalSetting, type EpgRefreshInterval } from '../../../core/settings/app_settings.ts'
import { settingsStore } from '../../../core/settings/setting.ts'
import { Container } from '../../../core/state/container.ts'
import type { BackgroundWorkService } from '../../../platform/contracts.ts'
import type { Remote } from '../../../platform/calls/peer.ts'
import type { WorkerRuntime } from '../../../platform/worker_runtime.ts'
import { EpgFreshnessSweeper, epgRefreshPeriodsMs } from './epg_freshness.ts'
import { EpgRefreshService } from './epg_refresh_service.ts'
import type { ReadGuide } from './guide_import.ts'

export const epgRefreshTask = 'qorvane.epgRefresh'
const epgRefreshWork = 'qorvane.epgRefresh.unique'

/** Has the guides refreshed as often as the user wants, or not at all. */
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
    AppLogger.warn(`Workmanager: applyEpgRefreshInterval(${interval}) failed: ${String(error)}`)
  }
}

/** What the scheduler's worker does. A task that fails has another chance next time, so this never does. */
export async function epgWorkmanagerCallback(runtime: WorkerRuntime, readGuide: ReadGuide, taskName: string) {
  if (taskName !== epgRefreshTask) {
    AppLogger.warn(`Workmanager: unknown task "${taskName}" — ignoring`)
    return
  }
  const container = new Container().override(settingsStore, () => runtime.settings)
  const sweeper = new EpgFreshnessSweeper(runtime.database, new EpgRefreshService(runtime, readGuide))
  await sweeper.runForInterval(container.read(epgRefreshIntervalSetting))
  container.dispose()
  logDebug('Workmanager: EPG refresh task completed')
}
