/*
 * Carries out the button press of a status panel. The id picks one handler from a table built for
 * the given page, and the handler works through the page, its session, its player or its
 * navigator. Whatever the handler returns becomes a promise, so rejections end in a single place.
 * Short messages appear as snack bars in the current app language.
 */
import { AppLogger } from '../../../core/log/logger.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { platform } from '../../../platform/services.ts'
import { appLanguage } from '../../../ui/language.ts'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import { settingsLocation } from '../../locations.ts'
import { openEditConnectionSheet } from '../../playlists/shared/edit_connection.tsx'
import { playlistOf } from '../../playback/application/playback_source.ts'
import { castTexts } from '../../playback/shared/cast_texts.ts'
import type { PlayerPage } from './player_page.ts'
import type { StatusActionId, StatusContent } from './status_content.ts'

const noticeMs = 2000

/** Does what a button of a status panel says. */
export function runStatusAction(page: PlayerPage, id: StatusActionId, { report }: StatusContent) {
  const { c, navigator, session } = page
  const text = texts(c.read(appLanguage))
  const tell = (message: string) => void showAppSnackBar(c, message, { durationMs: noticeMs })
  const copy = async () => {
    await window.navigator.clipboard.writeText(report!)
    tell(text.copied)
  }
  // The `Record` type demands a handler for each `StatusActionId`, so a new id doesn't compile
  // until it is handled here.
  const actions: Record<StatusActionId, () => Promise<unknown> | void> = {
    retry: () => session.retry(),
    replay: () => page.player.replay(),
    back: () => page.leave(),
    otherChannels: () => page.openChannels(),
    goToLive: () => navigator.go('/live'),
    // A refused clipboard write is only logged. The message that confirms the copy comes after the
    // awaited write, so it doesn't show then.
    copyError: () => copy().catch((error: unknown) => AppLogger.warn('the error was not copied', error)),
    diagnostics: () => navigator.open(settingsLocation('diagnostics')),
    playbackSettings: () => navigator.open(settingsLocation('playback')),
    contactProvider: () => tell(text.contact),
    // The player's session opens the picture by itself once casting has ended.
    stopCasting() {
      tell(castTexts(c.read(appLanguage)).stopping)
      return c.read(platform).casting.endSession()
    },
    async editCredentials() {
      const playlist = playlistOf(session.state.source!)!
      // Retries only if the sheet resolves to a truthy value. Otherwise the session is left as it
      // is.
      if (await openEditConnectionSheet(navigator, playlist)) await session.retry()
    },
  }
  // Handlers may return a promise or nothing. `Promise.resolve` gives both a `catch`.
  Promise.resolve(actions[id]()).catch(reportError)
}

const texts = defineTexts({
  contact: {
    en: 'Contact your provider to renew or check your account',
    fr: 'Contacte ton fournisseur pour renouveler ou vérifier ton compte',
    es: 'Contacta con tu proveedor para renovar o verificar tu cuenta',
    ar: 'تواصل مع مزودك لتجديد اشتراكك أو التحقق من حسابك',
  },
})
