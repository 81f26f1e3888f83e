import { useEffect } from 'react'
import { failureKind, userMessageForError } from '../../../core/errors/user_messages.ts'
import { AppLogger } from '../../../core/log/logger.ts'
import { state, type Container } from '../../../core/state/container.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { buttonTexts } from '../../../core/translations/button_texts.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import { SpinningIcon } from '../../../ui/controls/marks.tsx'
import { Icon } from '../../../ui/icons/icon.tsx'
import { appLanguage, useLanguage } from '../../../ui/language.ts'
import { messageContext } from '../../../ui/message_context.ts'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import { portalSync } from '../application/playlists_on_web.ts'
import type { UpdateCheckState } from '../application/portal_sync.ts'
import { PortalPlaylistNotLoaded } from '../data/portal_errors.ts'

const updateCheck = state<UpdateCheckState>('updateCheck', 'idle')

/** Fetches changed playlists from the web. A notice tells the result on whatever page the user is by then. */
async function checkForUpdates(c: Container) {
  if (c.read(updateCheck) !== 'idle') return
  c.set(updateCheck, 'checking')
  try {
    await c.read(portalSync).checkNow((now) => c.set(updateCheck, now))
    showAppSnackBar(c, texts(c.read(appLanguage)).upToDate, { icon: 'checked' })
  } catch (error) {
    if (failureKind(error) === 'cancelled') return
    const text = texts(c.read(appLanguage))
    const reason = userMessageForError(
      error instanceof PortalPlaylistNotLoaded ? error.cause : error,
      c.read(messageContext),
    )
    const message =
      error instanceof PortalPlaylistNotLoaded ? text.notLoaded(error.playlistName, reason) : text.failed + reason
    showAppSnackBar(c, message, { icon: 'warning', durationMs: 4000 })
  } finally {
    c.set(updateCheck, 'idle')
  }
}

export function UpdateCheckButton() {
  const c = useContainer()
  const now = useWatch(updateCheck)
  const language = useLanguage()
  const text = texts(language)[now]
  const label = now === 'idle' ? text : `${text} · ${buttonTexts.cancel[language]}`
  useEffect(() => {
    // Joins a check that began before the page was loaded anew: the user still waits for its result.
    c.read(portalSync)
      .isChecking()
      .then((isChecking) => (isChecking ? checkForUpdates(c) : undefined))
      .catch((error: unknown) => AppLogger.warn('whether a check for updates runs is not known', error))
  }, [c])
  return (
    <FocusSurfaceButton
      label={label}
      tone="clear"
      cancels={now !== 'idle'}
      onSelect={() => {
        const done = now === 'idle' ? checkForUpdates(c) : c.read(portalSync).cancelCheck()
        done.catch(reportError)
      }}
    >
      {now === 'idle' ? <Icon name="refresh" size={20} /> : <SpinningIcon name="working" size={20} />}
      <span className="typeBodyStrong">{label}</span>
    </FocusSurfaceButton>
  )
}

const texts = defineTexts({
  idle: {
    en: 'Check for updates now',
    fr: 'Vérifier les mises à jour',
    es: 'Buscar actualizaciones',
    ar: 'التحقق من التحديثات الآن',
  },
  checking: { en: 'Checking…', fr: 'Vérification…', es: 'Comprobando…', ar: 'جارٍ التحقق…' },
  loadingPlaylists: {
    en: 'Loading playlists…',
    fr: 'Chargement des playlists…',
    es: 'Cargando las listas…',
    ar: 'جارٍ تحميل قوائم التشغيل…',
  },
  upToDate: { en: 'Up to date', fr: 'À jour', es: 'Al día', ar: 'محدّث' },
  failed: {
    en: "Couldn't check for updates: ",
    fr: 'Impossible de vérifier les mises à jour : ',
    es: 'No se pudieron buscar actualizaciones: ',
    ar: 'تعذّر التحقق من التحديثات: ',
  },
  notLoaded: {
    en: (name: string, reason: string) => `Couldn't load ${name}: ${reason}`,
    fr: (name, reason) => `Impossible de charger ${name} : ${reason}`,
    es: (name, reason) => `No se pudo cargar ${name}: ${reason}`,
    ar: (name, reason) => `تعذّر تحميل ${name}: ${reason}`,
  },
})
