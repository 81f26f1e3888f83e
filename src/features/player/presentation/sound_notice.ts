import { useEffect } from 'react'
import { useContainer } from '../../../core/state/react.tsx'
import { appLanguage } from '../../../ui/language.ts'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import { panePlayers } from '../../playback/application/players.ts'
import { statusTexts } from './status_texts.ts'

/** Tells why a picture plays without its sound. */
export function useSoundNotice() {
  const c = useContainer()
  useEffect(() => {
    const stops = panePlayers(c).map((player) =>
      player.notices.listen((kind) => {
        if (kind === 'soundLeftOut') showAppSnackBar(c, statusTexts(c.read(appLanguage)).noSound)
      }),
    )
    return () => {
      for (const stop of stops) stop()
    }
  }, [c])
}
