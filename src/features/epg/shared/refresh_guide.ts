import type { Container } from '../../../core/state/container.ts'
import { localizations } from '../../../core/translations/app_localizations.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { appLanguage } from '../../../ui/language.ts'
import { tellFailure } from '../../../ui/popups/failure_notice.ts'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import { epgRefreshService } from '../application/epg_refresh_state.ts'

/** Refreshes a playlist's guide, and shows a notice with the result on whatever page the user is by then. */
export async function refreshGuideWithNotices(c: Container, playlistId: number) {
  const language = c.read(appLanguage)
  const text = texts(language)
  showAppSnackBar(c, text.refreshingGuide)
  try {
    const result = await c.read(epgRefreshService).refreshPlaylist(playlistId)
    const { skipped, programmesImported, channelsImported } = result
    showAppSnackBar(
      c,
      skipped ? text.isRefreshing : localizations(language).guideRefreshed(programmesImported, channelsImported),
    )
  } catch (error) {
    tellFailure(c, error, text.guideRefreshFailed)
  }
}

const texts = defineTexts({
  refreshingGuide: {
    en: 'Refreshing EPG…',
    fr: 'Actualisation du guide…',
    es: 'Actualizando la guía…',
    ar: 'جارٍ تحديث EPG…',
  },
  /** Shown when the background worker is already refreshing the guide. */
  isRefreshing: {
    en: 'The EPG is already being refreshed in the background.',
    fr: 'Le guide est déjà en cours d’actualisation en arrière-plan.',
    es: 'La guía ya se está actualizando en segundo plano.',
    ar: 'يجري تحديث EPG بالفعل في الخلفية.',
  },
  guideRefreshFailed: {
    en: 'EPG refresh failed: ',
    fr: "Échec de l'actualisation du guide : ",
    es: 'Error al actualizar la guía: ',
    ar: 'فشل تحديث EPG: ',
  },
})
