/*
 * Offers a row that builds the diagnostic bundle and tells where it ended up. The bundle can reach
 * a file, the clipboard or both, and the notice is chosen by which of them worked. The button
 * shows a tick for a while only when the clipboard has it.
 */
import { AppLogger } from '../../../../core/log/logger.ts'
import { useContainer } from '../../../../core/state/react.tsx'
import { defineTexts } from '../../../../core/translations/languages.ts'
import { useConfirmation } from '../../../../ui/controls/confirmation.ts'
import { useLanguage } from '../../../../ui/language.ts'
import { tellFailure } from '../../../../ui/popups/failure_notice.ts'
import { showAppSnackBar } from '../../../../ui/popups/snack_bar.tsx'
import { exportDiagnosticBundle } from '../../../diagnostics/application/diagnostic_bundle.ts'
import { ActionRow } from '../action_row.tsx'

/**
 * In milliseconds, so 8 seconds. The notice may hold a whole file path for the user to read.
 */
const noticeMs = 8000

export function ExportRow() {
  const c = useContainer()
  const text = texts(useLanguage())
  const [isCopied, confirm] = useConfirmation()
  // Handles its own failures, so the promise given to ActionRow doesn't reject when the export
  // throws.
  const run = async () => {
    try {
      // This `isCopied` is the result of the present export and hides the hook's value of the same
      // name, which the button below uses.
      const { isCopied, path } = await exportDiagnosticBundle(c)
      if (isCopied) confirm()
      // A null path means that no file was written, and that case is tested first: its text
      // presumes the clipboard has the bundle. With a path, `isCopied` decides between "also
      // copied" and "not copied".
      const told = path === null ? text.notSaved : isCopied ? text.saved(path) : text.notCopied(path)
      showAppSnackBar(c, told, { durationMs: noticeMs })
    } catch (error) {
      // The log gets a fixed English line with the error, and the user gets the translated one.
      AppLogger.warn('the diagnostic bundle could not be built', error)
      tellFailure(c, error, text.failed)
    }
  }
  return (
    <ActionRow
      icon="support"
      title={text.title}
      subtitle={text.hint}
      action={
        isCopied
          ? { icon: 'check', label: text.copied }
          : { icon: 'import', label: text.export, busyLabel: text.building }
      }
      run={run}
    />
  )
}

/**
 * `failed` ends in a colon and a space because it is handed to tellFailure along with the error,
 * not shown as a sentence of its own.
 */
const texts = defineTexts({
  title: {
    en: 'Export diagnostic bundle',
    fr: 'Exporter le rapport de diagnostic',
    es: 'Exportar el informe de diagnóstico',
    ar: 'تصدير حزمة التشخيص',
  },
  hint: {
    en: 'JSON with your app version, device ID, redacted playlist configs, and recent errors. Paste into your support thread.',
    fr: "JSON avec la version de l'app, l'identifiant de l'appareil, tes playlists sans identifiants et les erreurs récentes. À coller dans ta demande d'aide.",
    es: 'JSON con la versión de la app, el ID del dispositivo, tus listas sin credenciales y los errores recientes. Pégalo en tu consulta de soporte.',
    ar: 'ملف JSON فيه إصدار التطبيق ومعرّف الجهاز وقوائم التشغيل بلا بيانات الدخول والأخطاء الأخيرة. الصقه في محادثة الدعم.',
  },
  export: { en: 'Export', fr: 'Exporter', es: 'Exportar', ar: 'تصدير' },
  building: { en: 'Building…', fr: 'Préparation…', es: 'Preparando…', ar: 'جارٍ الإعداد…' },
  saved: {
    // The path goes in unchanged, so it must already be in the form the user should see.
    en: (path: string) => `Saved to ${path}. Also copied to the clipboard.`,
    fr: (path) => `Enregistré dans ${path}. Copié aussi dans le presse-papiers.`,
    es: (path) => `Guardado en ${path}. También se ha copiado al portapapeles.`,
    ar: (path) => `حُفظ في ${path}. ونُسخ أيضًا إلى الحافظة.`,
  },
  notCopied: {
    en: (path: string) => `Saved to ${path}, but not copied to the clipboard.`,
    fr: (path) => `Enregistré dans ${path}, mais pas copié dans le presse-papiers.`,
    es: (path) => `Guardado en ${path}, pero no copiado al portapapeles.`,
    ar: (path) => `حُفظ في ${path}، لكن لم يُنسخ إلى الحافظة.`,
  },
  notSaved: {
    en: "Copied to the clipboard, but the file couldn't be saved.",
    fr: "Copié dans le presse-papiers, mais le fichier n'a pas pu être enregistré.",
    es: 'Copiado al portapapeles, pero no se pudo guardar el archivo.',
    ar: 'نُسخ إلى الحافظة، لكن تعذّر حفظ الملف.',
  },
  failed: {
    en: 'Could not build bundle: ',
    fr: 'Impossible de créer le rapport : ',
    es: 'No se pudo crear el informe: ',
    ar: 'تعذّر إعداد الحزمة: ',
  },
})
