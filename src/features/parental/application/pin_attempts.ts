import type { SettingsStore } from '../../../core/settings/settings_store.ts'

const failuresKey = 'parental.pin_failures_v1'
const lockedUntilKey = 'parental.pin_locked_until_ms_v1'
const longestLockoutMs = 900_000

/** From the fifth wrong PIN on the pad is locked, each time for twice as long. */
export function pinLockoutMs(failures: number): number {
  return failures < 5 ? 0 : Math.min(30_000 * 2 ** (failures - 5), longestLockoutMs)
}

/** Wrong PINs since the last right one. They are stored, so that no restart shortens the wait. */
export class PinAttempts {
  readonly #settings: SettingsStore

  constructor(settings: SettingsStore) {
    this.#settings = settings
  }

  /** How long the pad is still locked. */
  get lockedForMs(): number {
    const left = this.#numberOf(lockedUntilKey) - Date.now()
    if (left <= longestLockoutMs) return Math.max(left, 0)
    // The clock was set back.
    this.#lockFor(longestLockoutMs).catch(reportError)
    return longestLockoutMs
  }

  /** Ends once it is stored. */
  async countFailure() {
    const failures = this.#numberOf(failuresKey) + 1
    const lockoutMs = pinLockoutMs(failures)
    await Promise.all([this.#settings.set(failuresKey, failures), lockoutMs > 0 && this.#lockFor(lockoutMs)])
  }

  async forget() {
    await Promise.all([failuresKey, lockedUntilKey].map((key) => this.#settings.remove(key)))
  }

  #lockFor(durationMs: number) {
    return this.#settings.set(lockedUntilKey, Date.now() + durationMs)
  }

  #numberOf(key: string): number {
    const stored = this.#settings.get(key)
    return typeof stored === 'number' ? stored : 0
  }
}
