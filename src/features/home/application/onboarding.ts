import { AppLogger } from '../../../core/log/logger.ts'
import { crashReportsSetting, onboardingCompletedSetting } from '../../../core/settings/app_settings.ts'
import { settingsStore, writeSettingWithReadBack } from '../../../core/settings/setting.ts'
import { confirmSettingPersisted } from '../../../core/settings/settings_store.ts'
import type { Container } from '../../../core/state/container.ts'

/** Marks the onboarding as done, so that the program opens now, and skips the onboarding at later starts. */
export function finishOnboarding(c: Container) {
  const { key } = onboardingCompletedSetting
  // The setting reads as true from here on. If it can't be stored, the user only sees the tour again at the next start.
  confirmSettingPersisted(key, c.read(settingsStore).set(key, true)).catch((error) => {
    AppLogger.warn(`prefs: "${key}" could not be saved (${String(error)})`)
  })
}

/** Allows crash reports, unless the user has refused them before. A refusal can be taken back only in the settings. */
export async function allowCrashReportsUnlessRefused(c: Container) {
  const stored = c.read(settingsStore).get(crashReportsSetting.key)
  if (stored === undefined) await writeSettingWithReadBack(c, crashReportsSetting, true)
}
