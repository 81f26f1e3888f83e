import { AppLogger } from '../../../../core/log/logger.ts'
import { latestOf, valueOr } from '../../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../../core/state/react.tsx'
import { formatFileSize } from '../../../../core/text/file_size.ts'
import { localizations } from '../../../../core/translations/app_localizations.ts'
import { defineTexts } from '../../../../core/translations/languages.ts'
import { SettingsRowCard } from '../../../../ui/controls/settings_row_card.tsx'
import { useLanguage } from '../../../../ui/language.ts'
import { tellFailure } from '../../../../ui/popups/failure_notice.ts'
import { showAppSnackBar } from '../../../../ui/popups/snack_bar.tsx'
import { clearImageCaches, storedLogos } from '../../../diagnostics/application/image_caches.ts'
import { ActionRow } from '../action_row.tsx'

/** A row that clears the stored pictures, and below it one that tells how many logos are stored. */
export function ClearImagesRow() {
  const c = useContainer()
  const language = useLanguage()
  const text = texts(language)
  const logos = useWatch(storedLogos, latestOf)
  const { count, bytes } = valueOr(logos, { count: 0, bytes: 0 })
  const run = async () => {
    try {
      await clearImageCaches(c)
      showAppSnackBar(c, text.cleared)
    } catch (error) {
      AppLogger.warn('the image caches were not cleared', error)
      tellFailure(c, error)
    }
  }
  return (
    <>
      <ActionRow
        icon="picture"
        title={text.title}
        subtitle={text.hint}
        action={{ icon: 'delete', label: text.clear }}
        run={run}
      />
      <SettingsRowCard
        icon="live"
        title={text.logos}
        subtitle={text.logosHint}
        note={
          logos.status === 'loading'
            ? '…'
            : localizations(language).logosSavedCount(count, formatFileSize(bytes, language))
        }
      />
    </>
  )
}

const texts = defineTexts({
  title: {
    en: 'Clear image cache',
    fr: "Vider le cache d'images",
    es: 'Vaciar la caché de imágenes',
    ar: 'مسح ذاكرة الصور المؤقتة',
  },
  hint: {
    en: 'Frees space; posters re-download',
    fr: "Libère de l'espace ; les affiches sont retéléchargées",
    es: 'Libera espacio; los pósteres se vuelven a descargar',
    ar: 'يوفّر مساحة، وتُنزَّل الملصقات من جديد',
  },
  clear: { en: 'Clear', fr: 'Vider', es: 'Vaciar', ar: 'مسح' },
  cleared: {
    en: 'Image cache cleared',
    fr: "Cache d'images vidé",
    es: 'Caché de imágenes vaciada',
    ar: 'تم مسح ذاكرة الصور المؤقتة',
  },
  logos: { en: 'Channel logos', fr: 'Logos des chaînes', es: 'Logotipos de los canales', ar: 'شعارات القنوات' },
  logosHint: {
    en: 'Logos are downloaded ahead of time so channel lists appear instantly.',
    fr: "Les logos sont téléchargés à l'avance pour que les listes de chaînes s'affichent aussitôt.",
    es: 'Los logotipos se descargan de antemano para que las listas de canales aparezcan al instante.',
    ar: 'تُنزَّل الشعارات مسبقًا لتظهر قوائم القنوات فورًا.',
  },
})
