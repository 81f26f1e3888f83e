/*
 * Lets the user copy this device's portal key or replace it with a new one. A first dialog shows
 * the key and returns the choice; a change needs a second dialog's consent before the portal is
 * asked. While that request runs, its abort controller lies in shared state, so code elsewhere can
 * see that a change is under way and cancel it. The outcome is told in a notice, except after a
 * cancel, which stays silent.
 */
import { copySensitiveText } from '../../../core/device/clipboard.ts'
import { AppLogger } from '../../../core/log/logger.ts'
import { HttpFailure } from '../../../core/network/http.ts'
import { state, type Container } from '../../../core/state/container.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { appLanguage, useLanguage } from '../../../ui/language.ts'
import type { Navigator } from '../../../ui/navigation/navigator.ts'
import { ConfirmDialog } from '../../../ui/popups/confirm_dialog.tsx'
import { DialogButton, DialogContent } from '../../../ui/popups/dialog_content.tsx'
import { tellCopied, tellFailure } from '../../../ui/popups/failure_notice.ts'
import { showAppDialog, useClosePopup } from '../../../ui/popups/popups.tsx'
import { tellSettingNotSaved } from '../../../ui/popups/setting_notice.ts'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import { portalSync } from '../application/playlists_on_web.ts'
import { PortalKeyNotStored } from '../data/portal_errors.ts'

/** Set while the portal is being asked for a new key. Aborting leaves the old key. */
export const portalKeyChange = state<AbortController | null>('portalKeyChange', null)

/** Offers to copy or change the key, and does what the user chooses. */
export async function openPortalKeyActions(c: Container, navigator: Navigator, key: string) {
  // A result other than the two actions matches neither branch below, and nothing happens.
  const action = await showAppDialog<'copy' | 'change'>(navigator, () => <PortalKeyDialog portalKey={key} />)
  if (action === 'change') await changePortalKey(c, navigator)
  // Hooks work only in components, so the language is read from the container here.
  if (action === 'copy')
    await tellCopied(c, copySensitiveText(key), texts(c.read(appLanguage)).keyCopied, { durationMs: 2000 })
}

/**
 * Each button closes the dialog with a value, which `openPortalKeyActions` receives as the result.
 * The prop can't be called `key`, because React keeps that name for itself and doesn't pass it on.
 */
function PortalKeyDialog({ portalKey }: { portalKey: string }) {
  const close = useClosePopup<'copy' | 'change'>()
  const text = texts(useLanguage())
  return (
    <DialogContent
      title={text.portalAccess}
      actions={
        <>
          <DialogButton label={text.copy} autofocus onSelect={() => close('copy')} />
          <DialogButton label={text.change} onSelect={() => close('change')} />
        </>
      }
    >
      <span className="typeHeadline">{portalKey}</span>
    </DialogContent>
  )
}

async function changePortalKey(c: Container, navigator: Navigator) {
  const text = texts(c.read(appLanguage))
  const isSure = await showAppDialog<boolean>(navigator, () => (
    <ConfirmDialog title={text.change} message={text.changeMessage} yes={text.continue} />
  ))
  // Only an explicit `true` goes on, so a dialog that ends without an answer counts as a no.
  if (isSure !== true) return
  const change = new AbortController()
  c.set(portalKeyChange, change)
  try {
    await c.read(portalSync).rotateKey(change.signal)
    showAppSnackBar(c, text.changed, { durationMs: 2000 })
  } catch (error) {
    // A cancel makes the request fail too, but the user wanted that. The signal is tested instead
    // of the error, so it doesn't matter which error the abort turned into.
    if (change.signal.aborted) return
    AppLogger.warn(`portal key rotation failed: ${String(error)}`)
    // Here the portal did issue a key and only the storing failed, so advice about the connection
    // would mislead. A network failure gets that advice, and the rest goes to `tellFailure`, which
    // adds the reason, such as that the portal no longer accepts this device's key.
    if (error instanceof PortalKeyNotStored) tellSettingNotSaved(c)
    else if (error instanceof HttpFailure) showAppSnackBar(c, text.notChanged + text.checkConnection)
    else tellFailure(c, error, text.notChanged, { durationMs: 4000 })
  } finally {
    // Runs after the early return for a cancel as well. Otherwise the change would seem to be
    // under way for good.
    c.set(portalKeyChange, null)
  }
}

/**
 * `notChanged` ends with a space in each language, because another sentence is appended to it
 * directly.
 */
const texts = defineTexts({
  keyCopied: {
    en: 'Portal key copied to clipboard',
    fr: 'Clé du portail copiée dans le presse-papiers',
    es: 'Clave del portal copiada al portapapeles',
    ar: 'تم نسخ مفتاح البوابة إلى الحافظة',
  },
  change: { en: 'Change key', fr: 'Changer la clé', es: 'Cambiar clave', ar: 'تغيير المفتاح' },
  changeMessage: {
    en: "Anyone signed in to the portal with the current key will be signed out. You'll see the new key here.",
    fr: 'Toute personne connectée au portail avec la clé actuelle sera déconnectée. La nouvelle clé apparaîtra ici.',
    es: 'Se cerrará la sesión de quien haya entrado al portal con la clave actual. Verás la nueva clave aquí.',
    ar: 'سيُسجَّل خروج كل من دخل إلى البوابة بالمفتاح الحالي. سترى المفتاح الجديد هنا.',
  },
  changed: { en: 'New key ready', fr: 'Nouvelle clé prête', es: 'Nueva clave lista', ar: 'المفتاح الجديد جاهز' },
  notChanged: {
    en: "Couldn't change the key. ",
    fr: 'Impossible de changer la clé. ',
    es: 'No se pudo cambiar la clave. ',
    ar: 'تعذّر تغيير المفتاح. ',
  },
  checkConnection: {
    en: 'Check your connection and try again.',
    fr: 'Vérifie ta connexion et réessaie.',
    es: 'Revisa la conexión e inténtalo de nuevo.',
    ar: 'تحقق من الاتصال وحاول مرة أخرى.',
  },
})
