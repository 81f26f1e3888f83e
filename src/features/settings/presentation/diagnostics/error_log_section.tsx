/*
 * Shows the player's errors with buttons to copy or clear them all, or a short text when there are
 * none. The section watches the list and hands the same entries to the buttons and to the cards.
 * Those are two focus zones that name each other as neighbours, so the user moves from the page's
 * rows to the buttons and on to the cards. Clearing saves an empty log, after which both zones
 * vanish and the focus has to be put elsewhere.
 */
import { errorLog, type ErrorLogEntry } from '../../../../core/errors/error_log.ts'
import { useContainer, useWatch } from '../../../../core/state/react.tsx'
import { localizations } from '../../../../core/translations/app_localizations.ts'
import { defineTexts } from '../../../../core/translations/languages.ts'
import { useConfirmation } from '../../../../ui/controls/confirmation.ts'
import { FocusSurfaceButton } from '../../../../ui/controls/focus_surface_button.tsx'
import { SettingsRowCard } from '../../../../ui/controls/settings_row_card.tsx'
import { focusRegistry } from '../../../../ui/focus/focus_registry.ts'
import { FocusZoneRegion } from '../../../../ui/focus/react.tsx'
import { Icon } from '../../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../../ui/language.ts'
import { useNavigator } from '../../../../ui/navigation/page.ts'
import { ConfirmDialog } from '../../../../ui/popups/confirm_dialog.tsx'
import { tellCopied, tellFailure } from '../../../../ui/popups/failure_notice.ts'
import { showAppDialog } from '../../../../ui/popups/popups.tsx'
import { saveSettingWithNotice } from '../../../../ui/popups/setting_notice.ts'
import { shownErrors } from '../../../diagnostics/application/shown_errors.ts'
import { explainedRow, railZone, sectionZone, SettingsHeading } from '../settings_rows.tsx'
import styles from './diagnostics.module.css'
import { entryKeys, entryText, errorSentence, shortTime } from './error_entries.ts'

/**
 * Exported because the page names this zone as the neighbour below its rows. The link back up is
 * set in LogActions, so the two must be changed together.
 */
export const logActionsZone = 'settings.diagnostics.logActions'
const logZone = 'settings.diagnostics.log'

/** The failures of the player, the newest first. */
export function ErrorLogSection() {
  const text = texts(useLanguage())
  // Both the zones and the empty text depend on this one list, so the child components can count
  // on at least one entry.
  const entries = useWatch(shownErrors)
  return (
    <section className={styles.log}>
      <SettingsHeading>{text.title}</SettingsHeading>
      {entries.length === 0 ? (
        <p className={styles.faint}>
          {text.none}. {text.noneHint}
        </p>
      ) : (
        <>
          <p className={styles.faint}>{text.hint}</p>
          <LogActions entries={entries} />
          <Entries entries={entries} />
        </>
      )}
    </section>
  )
}

/**
 * The count and the two buttons for the whole log. The zone is horizontal, so copy and clear lie
 * side by side, with the page's rows above and the single entries below.
 */
function LogActions({ entries }: { entries: readonly ErrorLogEntry[] }) {
  const c = useContainer()
  // This name hides the browser's global `navigator` inside the component, which is why the
  // clipboard is reached through `window.navigator` here and directly in Entries.
  const navigator = useNavigator()
  const language = useLanguage()
  const text = texts(language)
  const [isCopied, confirm] = useConfirmation()
  const copyAll = async () => {
    // The write starts before anything is awaited, since browsers may refuse clipboard access that
    // comes too long after the user's press. A blank line separates the entries, because each one
    // already spans two lines.
    const copying = window.navigator.clipboard.writeText(entries.map(entryText).join('\n\n'))
    // The button turns to its tick only if tellCopied reports success.
    if (await tellCopied(c, copying, text.copiedAll(entries.length))) confirm()
  }
  const clear = async () => {
    const isSure = await showAppDialog<boolean>(navigator, () => (
      <ConfirmDialog title={text.clearTitle} message={text.clearMessage} yes={text.clear} isDestructive />
    ))
    // Compares with true, so that any other outcome of the dialog counts as a no. Saving is tried
    // only after a yes, and the focus moves only after the save has succeeded; otherwise the
    // buttons are still there to hold it.
    if (isSure !== true || !(await saveSettingWithNotice(c, errorLog, []))) return
    // Moves the focus to the page's rows, since the button that had it has gone with the list.
    await focusRegistry.focusZone(sectionZone('diagnostics'))
  }
  // Entering the zone sets `explainedRow` to null, so a settings row the user has left doesn't
  // stay the explained one.
  return (
    <FocusZoneRegion
      zoneId={logActionsZone}
      memoryKey={{ scope: 'settings', section: logActionsZone }}
      itemKeys={['diagnostics.copyAll', 'diagnostics.clear']}
      axis="horizontal"
      neighbours={{ start: railZone, above: sectionZone('diagnostics'), below: logZone }}
      onFocus={() => c.set(explainedRow, null)}
      className={styles.logActions}
    >
      {(zone) => (
        <>
          <span className={styles.count}>{localizations(language).logEntriesCount(entries.length)}</span>
          <FocusSurfaceButton
            node={zone.nodeFor('diagnostics.copyAll')}
            icon={isCopied ? 'check' : 'copy'}
            label={isCopied ? text.copied : text.copyAll}
            onSelect={() => {
              // onSelect doesn't wait for the promise, so a rejection is passed to the browser's
              // global error reporting instead of being left unhandled.
              copyAll().catch(reportError)
            }}
          />
          <FocusSurfaceButton
            node={zone.nodeFor('diagnostics.clear')}
            icon="delete"
            label={text.clear}
            onSelect={() => {
              clear().catch(reportError)
            }}
          />
        </>
      )}
    </FocusZoneRegion>
  )
}

/**
 * One card for each error, and selecting a card copies that entry alone. The card shows the
 * translated sentence, while the clipboard gets entryText with the stored message.
 */
function Entries({ entries }: { entries: readonly ErrorLogEntry[] }) {
  const c = useContainer()
  const language = useLanguage()
  const text = texts(language)
  // The same keys serve as the zone's item keys, as React keys and for finding each card's focus
  // node, so they must be made once from the very list that is rendered. A newer error leaves the
  // older keys as they were, so the cards already there keep their identity.
  const keys = entryKeys(entries)
  return (
    <FocusZoneRegion
      zoneId={logZone}
      memoryKey={{ scope: 'settings', section: logZone }}
      itemKeys={keys}
      neighbours={{ start: railZone, above: logActionsZone }}
      onFocus={() => c.set(explainedRow, null)}
      className={styles.entries}
    >
      {(zone) =>
        entries.map((entry, index) => (
          <SettingsRowCard
            key={keys[index]}
            node={zone.nodeFor(keys[index]!)}
            icon="failed"
            title={entry.channelName ?? text.noChannel}
            subtitle={errorSentence(entry, language)}
            trailing={
              <span className={styles.entryEnd}>
                {shortTime(entry.time)}
                <Icon name="copy" size={18} />
              </span>
            }
            onSelect={() => {
              // Only a failed copy is told here; a successful one gives no notice.
              navigator.clipboard.writeText(entryText(entry)).catch((error: unknown) => tellFailure(c, error))
            }}
          />
        ))
      }
    </FocusZoneRegion>
  )
}

/**
 * The 50 in `hint` is plain text in each language and isn't computed from the log, so a change to
 * the number of entries kept has to be repeated here.
 */
const texts = defineTexts({
  title: {
    en: 'Recent playback errors',
    fr: 'Erreurs de lecture récentes',
    es: 'Errores de reproducción recientes',
    ar: 'أخطاء التشغيل الأخيرة',
  },
  hint: {
    en: 'The last 50 errors the player has seen on this device. Share this with your reseller or in a bug report.',
    fr: 'Les 50 dernières erreurs du lecteur sur cet appareil. À partager avec ton revendeur ou dans un rapport de bug.',
    es: 'Los últimos 50 errores del reproductor en este dispositivo. Compártelos con tu revendedor o en un informe de error.',
    ar: 'آخر 50 خطأ واجهها المشغّل على هذا الجهاز. شاركها مع الموزّع أو في بلاغ عن خلل.',
  },
  none: {
    en: 'No playback errors yet',
    fr: 'Aucune erreur de lecture',
    es: 'Aún no hay errores de reproducción',
    ar: 'لا أخطاء تشغيل حتى الآن',
  },
  noneHint: {
    en: 'When the player hits a stream issue it shows up here.',
    fr: 'Quand le lecteur rencontre un problème de flux, il apparaît ici.',
    es: 'Cuando el reproductor tenga un problema con una emisión, aparecerá aquí.',
    ar: 'عندما يواجه المشغّل مشكلة في البث تظهر هنا.',
  },
  noChannel: { en: '(no channel)', fr: '(aucune chaîne)', es: '(sin canal)', ar: '(بلا قناة)' },
  copyAll: { en: 'Copy all', fr: 'Tout copier', es: 'Copiar todo', ar: 'نسخ الكل' },
  copiedAll: {
    // Only the English function declares the parameter's type; the other languages leave it to be
    // inferred.
    en: (count: number) => `Copied ${count} log entries.`,
    fr: (count) => `Entrées copiées : ${count}.`,
    es: (count) => `Entradas copiadas: ${count}.`,
    ar: (count) => `عدد السجلات المنسوخة: ${count}.`,
  },
  clear: { en: 'Clear', fr: 'Effacer', es: 'Borrar', ar: 'مسح' },
  clearTitle: {
    en: 'Clear error log?',
    fr: 'Effacer le journal des erreurs ?',
    es: '¿Borrar el registro de errores?',
    ar: 'مسح سجل الأخطاء؟',
  },
  clearMessage: {
    en: "Wipes every entry. This can't be undone.",
    fr: 'Supprime toutes les entrées. Action irréversible.',
    es: 'Elimina todas las entradas. No se puede deshacer.',
    ar: 'يحذف كل السجلات. لا يمكن التراجع عن ذلك.',
  },
})
