import type { SettingsStore } from '../../../core/settings/settings_store.ts'

/** The failures of a guide since its last successful refresh. */
interface Failures {
  count: number
  /** When the last refresh that failed began, in milliseconds since 1970. */
  lastAt: number
}

const firstPauseMs = 30 * 60_000
/** A retry may come this long before its pause is over, since the half-hourly checks aren't exact to the second. */
const toleranceMs = 5 * 60_000

/** The setting that stores a playlist's failures, so that not each start of the program tries a large guide again. */
const keyOf = (playlistId: number) => `epg.failures.${playlistId}`

function failuresOf(settings: SettingsStore, playlistId: number): Failures | null {
  const text = settings.get(keyOf(playlistId))
  return text === undefined ? null : (JSON.parse(String(text)) as Failures)
}

export async function noteEpgFailure(settings: SettingsStore, playlistId: number, lastAt: number) {
  const count = (failuresOf(settings, playlistId)?.count ?? 0) + 1
  await settings.set(keyOf(playlistId), JSON.stringify({ count, lastAt } satisfies Failures))
}

export async function forgetEpgFailures(settings: SettingsStore, playlistId: number) {
  if (failuresOf(settings, playlistId)) await settings.remove(keyOf(playlistId))
}

export const hasEpgFailed = (settings: SettingsStore, playlistId: number) => failuresOf(settings, playlistId) !== null

/** Whether it's too early to retry without the user's asking. The pause doubles with each failure. */
export function isEpgRetryEarly(settings: SettingsStore, playlistId: number, now: number, longestPauseMs: number) {
  const failures = failuresOf(settings, playlistId)
  if (!failures) return false
  const pauseMs = Math.min(firstPauseMs * 2 ** (failures.count - 1), longestPauseMs)
  // A failure in the far future means that the clock was set back, so a retry isn't early.
  return Math.abs(now - failures.lastAt) < pauseMs - toleranceMs
}
