import { AppLogger } from '../core/log/logger.ts'
import type { Container } from '../core/state/container.ts'
import { defineTexts } from '../core/translations/languages.ts'
import { platform } from '../platform/services.ts'
import { appLanguage } from '../ui/language.ts'
import { showAppSnackBar } from '../ui/popups/snack_bar.tsx'

/** In the device's browser; a notice says when there is none. */
export function openInBrowser(c: Container, address: string) {
  const { device } = c.read(platform)
  device.openInBrowser(address).catch((error: unknown) => {
    // Nothing more of the error: it may hold the address, and that a key.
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
