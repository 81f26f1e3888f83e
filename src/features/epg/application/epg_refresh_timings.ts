import { AppLogger } from '../../../core/log/logger.ts'
import { setting } from '../../../core/settings/setting.ts'
import type { SettingsStore } from '../../../core/settings/settings_store.ts'

/** How a guide refresh went, for the diagnostics. Stored as JSON. */
export interface EpgRefreshTimings {
  /** The time from the first source's start to the last source's end. */
  downloadMs: number
  /** The part of `downloadMs` that was spent on waiting for the next programmes. The rest was writing them. */
  parseMs: number
  dbWriteMs: number
  totalMs: number
  programmesWritten: number
  /** Live channels that have programmes now. */
  channelsMatched: number
  success: boolean
  /** The end of the refresh, in ISO 8601. */
  completedAt: string
}

const timingsSetting = (key: string) => setting<string, EpgRefreshTimings | null>(key, 'string', readTimings)
export const lastEpgRefresh = timingsSetting('diag.epg_last_refresh_timings_v1')
export const lastSuccessfulEpgRefresh = timingsSetting('diag.epg_last_successful_refresh_timings_v1')

export async function storeEpgRefreshTimings(settings: SettingsStore, timings: EpgRefreshTimings) {
  const text = JSON.stringify(timings)
  try {
    await settings.set(lastEpgRefresh.key, text)
    if (timings.success) await settings.set(lastSuccessfulEpgRefresh.key, text)
  } catch (error) {
    AppLogger.warn(`EPG: could not persist refresh timings: ${String(error)}`)
  }
}

const noTimings: EpgRefreshTimings = {
  downloadMs: 0,
  parseMs: 0,
  dbWriteMs: 0,
  totalMs: 0,
  programmesWritten: 0,
  channelsMatched: 0,
  success: false,
  completedAt: '',
}

/** Reads a stored record. Missing fields are filled from `noTimings`; a damaged record gives null. */
function readTimings(stored: string | undefined): EpgRefreshTimings | null {
  try {
    const json: unknown = JSON.parse(stored ?? 'null')
    if (json === null || typeof json !== 'object' || Array.isArray(json)) return null
    const timings = { ...noTimings, ...json }
    const isWhole = Object.entries(noTimings).every(
      ([key, none]) => typeof timings[key as keyof EpgRefreshTimings] === typeof none,
    )
    return isWhole ? timings : null
  } catch {
    return null
  }
}
