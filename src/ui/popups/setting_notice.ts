import { writeSettingWithReadBack, type Setting } from '../../core/settings/setting.ts'
import type { Container } from '../../core/state/container.ts'
import { defineTexts } from '../../core/translations/languages.ts'
import { appLanguage } from '../language.ts'
import { showAppSnackBar } from './snack_bar.tsx'

/**
 * Saves a setting that the user has changed. If that fails, the old value comes back on screen, and a notice says so.
 */
export async function saveSettingWithNotice<T>(c: Container, changed: Setting<T>, value: T): Promise<boolean> {
  const isSaved = await writeSettingWithReadBack(c, changed, value)
  if (!isSaved) tellSettingNotSaved(c)
  return isSaved
}

/**
 * Says that a setting couldn't be saved. Called directly for settings that are kept elsewhere, such as in the database.
 */
export const tellSettingNotSaved = (c: Container) => showAppSnackBar(c, texts(c.read(appLanguage)).notSaved)

const texts = defineTexts({
  notSaved: {
    en: "Couldn't save that setting. Try again.",
    fr: "Impossible d'enregistrer ce réglage. Réessaie.",
    es: 'No se pudo guardar este ajuste. Inténtalo de nuevo.',
    ar: 'تعذّر حفظ هذا الإعداد. حاول مرة أخرى.',
  },
})
