import { appLanguageSetting } from '../settings/app_settings.ts'
import { provider } from '../state/container.ts'
import { resolveLanguage, type Language } from './languages.ts'

/** The language that everything is shown in: the user's choice, or the first of the device's languages that we have. */
export const appLanguage = provider('appLanguage', (ref): Language =>
  resolveLanguage(ref.watch(appLanguageSetting), navigator.languages),
)
