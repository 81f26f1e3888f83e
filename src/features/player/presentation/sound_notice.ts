import { useEffect } from 'react'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { appLanguage } from '../../../ui/language.ts'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import { paneController } from '../application/players.ts'
import { statusTexts } from './status_texts.ts'

/** Tells why a picture plays without its sound. */
export function useSoundNotice() {
  const c = useContainer()
  const player = useWatch(paneController(0))
  useEffect(
    () =>
      player.notices.listen((kind) => {
        if (kind === 'audioUnsupported') showAppSnackBar(c, statusTexts(c.read(appLanguage)).noSound)
      }),
    [c, player],
  )
}
