import type { SettingsStore } from '../../../core/settings/settings_store.ts'

/** Of a guide whose last refreshes have all failed. */
interface Failures {
  count: number
  /** When the last one began, in milliseconds since 1970. */
  lastAt: number
}

const firstPauseMs = 30 * 60_000
/** Checks come as often as that, and may come a little early. */
const toleranceMs = 5 * 60_000

/** Kept over restarts: a guide that always fails may do so behind hundreds of megabytes. */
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

/** Whether it's too early to try again unasked. The pause doubles with each failure. */
export function isEpgRetryEarly(settings: SettingsStore, playlistId: number, now: number, longestPauseMs: number) {
  const failures = failuresOf(settings, playlistId)
  if (!failures) return false
  const pauseMs = Math.min(firstPauseMs * 2 ** (failures.count - 1), longestPauseMs)
  // From a far future: the clock was set back.
  return Math.abs(now - failures.lastAt) < pauseMs - toleranceMs
}
