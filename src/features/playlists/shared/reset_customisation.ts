import { AppLogger } from '../../../core/log/logger.ts'
import type { Container } from '../../../core/state/container.ts'
import { localizations } from '../../../core/translations/app_localizations.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { Playlist } from '../../../database/records.ts'
import { appLanguage } from '../../../ui/language.ts'
import type { Navigator } from '../../../ui/navigation/navigator.ts'
import { tellFailure } from '../../../ui/popups/failure_notice.ts'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import { playlistWork } from '../../catalogue/application/playlist_work.ts'
import { confirmPlaylistLoss } from '../presentation/playlist_dialogs.tsx'

/** Asks, then clears everything that the user has changed in the playlist's channels. */
export async function confirmAndResetCustomisation(
  { c, navigator }: { c: Container; navigator: Navigator },
  playlist: Playlist,
) {
  if (!(await confirmPlaylistLoss(navigator, 'reset', playlist))) return
  const { id } = playlist
  const language = c.read(appLanguage)
  AppLogger.info(`manage_playlists: reset customization for playlist id=${id}`)
  try {
    const count = await c.read(playlistWork).resetCustomisation(id)
    AppLogger.info(`manage_playlists: reset ${count} row(s) for playlist id=${id}`)
    showAppSnackBar(c, localizations(language).channelsResetCount(count))
  } catch (error) {
    AppLogger.error(`manage_playlists: reset customization failed for id=${id}`, error)
    tellFailure(c, error, texts(language).resetFailed, { durationMs: 4000 })
  }
}

const texts = defineTexts({
  resetFailed: {
    en: 'Reset failed: ',
    fr: 'Échec de la réinitialisation : ',
    es: 'Error al restablecer: ',
    ar: 'فشلت إعادة الضبط: ',
  },
})
