import { focusHapticTick } from '../../../core/device/haptics.ts'
import type { Container } from '../../../core/state/container.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { appLanguage } from '../../../ui/language.ts'
import { reducedMotion } from '../../../ui/motion/motion.ts'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'

const shakeSteps = Array.from({ length: 25 }, (_, i) => i / 24)

/** Tells that a live channel has no time to seek in: the picture shakes, or with reduced motion a notice says so. */
export function refuseSeek(c: Container, picture: HTMLElement) {
  focusHapticTick()
  if (reducedMotion()) return void showAppSnackBar(c, texts(c.read(appLanguage)).refused, { durationMs: 2000 })
  picture.animate(
    shakeSteps.map((t) => ({ translate: `${Math.sin(3 * Math.PI * t) * 6 * (1 - t)}px` })),
    { duration: 320 },
  )
}

const texts = defineTexts({
  refused: {
    en: "You can't rewind a live channel",
    fr: 'Impossible de revenir en arrière sur une chaîne en direct',
    es: 'No puedes rebobinar un canal en directo',
    ar: 'لا يمكنك إرجاع قناة مباشرة',
  },
})
