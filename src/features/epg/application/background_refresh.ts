import { AppLogger, logDebug } from '../../../core/log/logger.ts'
import { epgRefreshIntervalSetting } from '../../../core/settings/app_settings.ts'
import type { WorkerRuntime } from '../../../platform/worker_runtime.ts'
import { EpgFreshnessSweeper } from './epg_freshness.ts'
import { EpgRefreshService } from './epg_refresh_service.ts'
import { epgRefreshTask } from './epg_schedule.ts'
import type { ReadGuide } from './guide_import.ts'

/**
 * Refreshes the guides that are due, when the background scheduler starts its task. Never throws: a guide that fails is
 * tried again when the task runs the next time.
 */
export async function refreshGuidesInBackground(runtime: WorkerRuntime, readGuide: ReadGuide, taskName: string) {
  if (taskName !== epgRefreshTask) {
    AppLogger.warn(`background work: unknown task "${taskName}" — ignoring`)
    return
  }
  const sweeper = new EpgFreshnessSweeper(runtime, new EpgRefreshService(runtime, readGuide))
  await sweeper.runForInterval(epgRefreshIntervalSetting.readFrom(runtime.settings))
  logDebug('background work: EPG refresh task completed')
}
