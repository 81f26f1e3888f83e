import { AppLogger } from '../../../core/log/logger.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { useLanguage } from '../../../ui/language.ts'
import { PlayerIconButton } from './player_icon_button.tsx'

/** Switches full screen on and off. In full screen, an upright phone only has to be turned for a large picture. */
export function FullScreenButton() {
  const toggle = async () => {
    if (document.fullscreenElement) await document.exitFullscreen()
    else await document.documentElement.requestFullscreen()
  }
  return (
    <PlayerIconButton
      icon="fullScreen"
      label={texts(useLanguage()).fullScreen}
      onSelect={() => {
        toggle().catch((error: unknown) => AppLogger.warn('the window did not change to or from full screen', error))
      }}
    />
  )
}

export function leaveFullScreen() {
  if (document.fullscreenElement) document.exitFullscreen().catch(() => {}) // fails if the user has just left it
}

const texts = defineTexts({
  fullScreen: { en: 'Full screen', fr: 'Plein écran', es: 'Pantalla completa', ar: 'ملء الشاشة' },
})
