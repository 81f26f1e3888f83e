import { AppLogger } from '../../../core/log/logger.ts'
import type { SettingsStore } from '../../../core/settings/settings_store.ts'

/** How the last guide refresh went, for the diagnostics: what is stored is this record as JSON. */
export interface EpgRefreshTimings {
  /** From the first source's start to the last one's end. */
  downloadMs: number
  /** Of these, waiting for the next programmes; the rest was writing. */
  parseMs: number
  dbWriteMs: number
  totalMs: number
  programmesWritten: number
  /** Live channels that have programmes now. */
  channelsMatched: number
  success: boolean
  /** ISO 8601. */
  completedAt: string
}

export const lastEpgRefreshKey = 'diag.epg_last_refresh_timings_v1'
export const lastSuccessfulEpgRefreshKey = 'diag.epg_last_successful_refresh_timings_v1'

export async function storeEpgRefreshTimings(settings: SettingsStore, timings: EpgRefreshTimings) {
  const text = JSON.stringify(timings)
  try {
    await settings.set(lastEpgRefreshKey, text)
    if (timings.success) await settings.set(lastSuccessfulEpgRefreshKey, text)
  } catch (error) {
    AppLogger.warn(`EPG: could not persist refresh timings: ${String(error)}`)
  }
}
