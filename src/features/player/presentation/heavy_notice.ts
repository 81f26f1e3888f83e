/*
 * Watches the player of the second pane for dropped frames while the component that uses the hook
 * is mounted, and answers with a snack bar. The advice depends on the quality setting: lower it,
 * or try another channel.
 */
import { useEffect } from 'react'
import { isTvLayout } from '../../../core/device/layout.ts'
import { splitViewQualitySetting } from '../../../core/settings/app_settings.ts'
import { useContainer } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { appLanguage } from '../../../ui/language.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import { layoutScreen } from '../../../ui/theme/screen.ts'
import { settingsLocation } from '../../locations.ts'
import { watchFrameDrops } from '../../playback/application/frame_drops.ts'
import { paneController } from '../../playback/application/players.ts'

/** Says once that two streams are too much for this device. */
export function useHeavyNotice() {
  const c = useContainer()
  const navigator = useNavigator()
  useEffect(() => {
    // Returns what `watchFrameDrops` gives back, which React calls as the cleanup when the
    // component goes.
    return watchFrameDrops(c.read(paneController(1)), () => {
      // Language, setting and layout are read when the frames drop, not when watching starts, so a
      // change in between counts.
      const text = texts(c.read(appLanguage))
      const canBeLower = c.read(splitViewQualitySetting) === 'auto'
      // Left out on a TV: with the setting on `auto`, a TV shows the advice to lower the quality,
      // but no button to the settings.
      const action = { label: text.settings, run: () => navigator.open(settingsLocation('playback')) }
      showAppSnackBar(c, canBeLower ? text.lowerIt : text.tryAnother, {
        durationMs: 4000,
        action: canBeLower && !isTvLayout(c.read(layoutScreen)) ? action : undefined,
      })
    })
  }, [c, navigator])
}

const texts = defineTexts({
  tryAnother: {
    en: 'Streams are heavy for this device. Try a different channel.',
    fr: 'Les flux sont trop lourds pour cet appareil. Essaie une autre chaîne.',
    es: 'Los flujos son demasiado pesados para este dispositivo. Prueba con otro canal.',
    ar: 'البثوث ثقيلة على هذا الجهاز. جرّب قناة أخرى.',
  },
  lowerIt: {
    en: 'Second stream is dropping frames. Try lowering the quality in Settings.',
    fr: 'Le second flux perd des images. Essaie de réduire la qualité dans les Réglages.',
    es: 'El segundo flujo está perdiendo fotogramas. Intenta reducir la calidad en Ajustes.',
    ar: 'البث الثاني يفقد إطارات. جرّب خفض الجودة من الإعدادات.',
  },
})
