import { AppLogger } from '../core/log/logger.ts'
import type { Container } from '../core/state/container.ts'
import { defineTexts } from '../core/translations/languages.ts'
import { platform } from '../platform/services.ts'
import { appLanguage } from '../ui/language.ts'
import { showAppSnackBar } from '../ui/popups/snack_bar.tsx'

/** Opens an address in the device's browser, or tells the user that this failed. */
export function openInBrowser(c: Container, address: string) {
  const { device } = c.read(platform)
  device.openInBrowser(address).catch((error: unknown) => {
    // Only the error's name is logged: its message may hold the address, and the address a key.
    AppLogger.warn(`the browser did not open (${(error as Error).name})`)
    showAppSnackBar(c, texts(c.read(appLanguage)).noBrowser)
  })
}

const texts = defineTexts({
  noBrowser: {
    en: "Couldn't open the browser",
    fr: "Impossible d'ouvrir le navigateur",
    es: 'No se pudo abrir el navegador',
    ar: 'تعذّر فتح المتصفح',
  },
})
