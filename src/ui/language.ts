import { appLanguageSetting } from '../core/settings/app_settings.ts'
import { provider } from '../core/state/container.ts'
import { useWatch } from '../core/state/react.tsx'
import { resolveLanguage, type Language } from '../core/translations/languages.ts'

/** The language that everything is shown in: the user's choice, or the first of the device's that we have. */
export const appLanguage = provider('appLanguage', (ref): Language =>
  resolveLanguage(ref.watch(appLanguageSetting), navigator.languages),
)

export const useLanguage = (): Language => useWatch(appLanguage)
