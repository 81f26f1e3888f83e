import { playConfirmHaptic } from '../../../core/device/haptics.ts'
import type { Container } from '../../../core/state/container.ts'
import { localizations } from '../../../core/translations/app_localizations.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { Category } from '../../../database/records.ts'
import { appDatabase } from '../../../platform/services.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import { appLanguage, useLanguage } from '../../../ui/language.ts'
import type { Navigator } from '../../../ui/navigation/navigator.ts'
import { showAppBottomSheet, useClosePopup } from '../../../ui/popups/popups.tsx'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import styles from './hide_category.module.css'

/**
 * Hides a category with its channels, after telling the user how many they are. If it is hidden already, as categories
 * may be while the channels are edited, shows it again.
 */
export function toggleCategoryHidden(c: Container, navigator: Navigator, category: Category) {
  if (category.isHidden) return showCategories(c, [category])
  confirmAndHideCategory(c, navigator, category).catch(reportError)
}

export function showCategories(c: Container, categories: readonly Category[]) {
  const ids = categories.map(({ id }) => id)
  c.read(appDatabase).categories.setHidden(ids, false).catch(reportError)
}

async function confirmAndHideCategory(c: Container, navigator: Navigator, { id, name }: Category) {
  const { channels, categories } = c.read(appDatabase)
  const count = await channels.countCategoryChannels(id)
  const isSure = await showAppBottomSheet<boolean>(navigator, () => <HideCategorySheet name={name} count={count} />)
  if (isSure !== true) return
  await categories.setHidden([id], true)
  playConfirmHaptic()
  showAppSnackBar(c, texts(c.read(appLanguage)).hidden(name), { durationMs: 4000 })
}

function HideCategorySheet({ name, count }: { name: string; count: number }) {
  const close = useClosePopup<boolean>()
  const language = useLanguage()
  const text = texts(language)
  return (
    <div className={styles.sheet}>
      <h2 className={styles.title}>{localizations(language).hideCategoryConfirm(name, count)}</h2>
      <div className={styles.buttons}>
        <FocusSurfaceButton label={text.cancel} onSelect={() => close(false)} />
        <FocusSurfaceButton label={text.hide} tone="accent" onSelect={() => close(true)} />
      </div>
    </div>
  )
}

const texts = defineTexts({
  hide: { en: 'Hide', fr: 'Masquer', es: 'Ocultar', ar: 'إخفاء' },
  hidden: {
    en: (name: string) => `Hidden "${name}"`,
    fr: (name) => `« ${name} » masquée`,
    es: (name) => `«${name}» oculta`,
    ar: (name) => `تم إخفاء "${name}"`,
  },
})
