/*
 * Shows a button that asks the player of the first pane to float its picture, and tells the user
 * in a snack bar when the player answers that it couldn't.
 */
import { isNarrowLayout } from '../../../core/device/layout.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { useLanguage } from '../../../ui/language.ts'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import { paneController } from '../../playback/application/players.ts'
import { PlayerIconButton } from './player_icon_button.tsx'

/** Opens picture in picture, on phones only: the picture goes on above other windows. */
export function FloatButton() {
  const c = useContainer()
  const player = useWatch(paneController(0))
  const isPhone = useLayout(isNarrowLayout)
  const text = texts(useLanguage())
  // Stands below the hooks, since React needs the same hooks in each render, even when the layout
  // changes between renders. A browser without picture in picture gets no button either.
  if (!isPhone || !document.pictureInPictureEnabled) return null
  const float = async () => {
    // A refusal comes as a false result, not as an error, so it has to be checked here.
    if (!(await player.enterPictureInPicture())) showAppSnackBar(c, text.refused)
  }
  return <PlayerIconButton icon="float" label={text.float} onSelect={float} />
}

const texts = defineTexts({
  float: { en: 'Picture in picture', fr: "Image dans l'image", es: 'Imagen en imagen', ar: 'صورة داخل صورة' },
  refused: {
    en: 'Picture-in-Picture not supported on this device',
    fr: 'Image dans l’image non prise en charge sur cet appareil',
    es: 'Imagen en imagen no compatible con este dispositivo',
    ar: 'صورة داخل صورة غير مدعومة على هذا الجهاز',
  },
})
