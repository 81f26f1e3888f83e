import { useWatch } from '../core/state/react.tsx'
import { appLanguage } from '../core/translations/app_language.ts'
import type { Language } from '../core/translations/languages.ts'

export { appLanguage }

export const useLanguage = (): Language => useWatch(appLanguage)
