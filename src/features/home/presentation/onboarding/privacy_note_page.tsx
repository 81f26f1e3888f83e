import { portalHost } from '../../../../core/network/portal_address.ts'
import { useContainer } from '../../../../core/state/react.tsx'
import { defineTexts } from '../../../../core/translations/languages.ts'
import { PrimaryActionButton } from '../../../../ui/controls/primary_action_button.tsx'
import { useLanguage } from '../../../../ui/language.ts'
import { ContentWithActionLayout } from '../../../../ui/layout/content_with_action_layout.tsx'
import { allowCrashReportsUnlessRefused } from '../../application/onboarding.ts'
import { PrivacyDrawing } from './onboarding_drawings.tsx'
import styles from './onboarding.module.css'

/** Explains which data leaves the device. By pressing "Continue" the user agrees to crash reports. */
export function PrivacyNotePage({ onContinue }: { onContinue: () => void }) {
  const c = useContainer()
  const text = texts(useLanguage())
  const portal = portalHost()
  const continueWithConsent = () => {
    allowCrashReportsUnlessRefused(c).catch(reportError)
    onContinue()
  }
  // "Nothing else leaves your device" has to follow a sentence that says what does.
  const paragraphs =
    portal === null
      ? [text.crashReports, text.nothingElseLeaves]
      : [`${text.playlistsAreSavedOn(portal)} ${text.nothingElseLeaves}`, text.crashReports]
  return (
    <ContentWithActionLayout
      action={<PrimaryActionButton label={text.continue} autofocus onSelect={continueWithConsent} />}
    >
      <div className={styles.note}>
        <div className={styles.drawing}>
          <PrivacyDrawing />
        </div>
        <h1 className={styles.title} aria-label={text.title}>
          {text.title}
        </h1>
        {paragraphs.map((paragraph) => (
          <p key={paragraph} className={styles.line}>
            {paragraph}
          </p>
        ))}
      </div>
    </ContentWithActionLayout>
  )
}

const texts = defineTexts({
  title: {
    en: 'A note on privacy',
    fr: 'Un mot sur la confidentialité',
    es: 'Una nota sobre la privacidad',
    ar: 'ملاحظة بشأن الخصوصية',
  },
  playlistsAreSavedOn: {
    en: (domain: string) => `Playlists you add are saved on ${domain} so you can manage them from the web.`,
    fr: (domain) =>
      `Les playlists que tu ajoutes sont enregistrées sur ${domain} pour que tu puisses les gérer depuis le web.`,
    es: (domain) => `Las listas que añades se guardan en ${domain} para que puedas gestionarlas desde la web.`,
    // The domain is kept left to right inside the sentence.
    ar: (domain) => `قوائم التشغيل التي تضيفها تُحفظ على \u2066${domain}\u2069 لتتمكن من إدارتها من الويب.`,
  },
  nothingElseLeaves: {
    en: 'Nothing else leaves your device unless you ask it to.',
    fr: "Rien d'autre ne quitte ton appareil, sauf si tu le demandes toi-même.",
    es: 'No sale nada más de tu dispositivo, a menos que tú lo pidas.',
    ar: 'لا يغادر أي شيء آخر جهازك ما لم تطلب ذلك.',
  },
  crashReports: {
    en: 'No tracking, no analytics, no advertising. Anonymous crash reports help us fix bugs — you can turn them off in Settings → About.',
    fr: 'Aucun suivi, aucune analyse, aucune publicité. Les rapports de plantage anonymes nous aident à corriger les bugs — tu peux les désactiver dans Réglages → À propos.',
    es: 'Nada de seguimiento, análisis ni publicidad. Los informes de fallos anónimos nos ayudan a corregir errores; puedes desactivarlos en Ajustes → Acerca de.',
    ar: 'بدون تتبّع، بدون تحليلات، بدون إعلانات. تقارير الأعطال مجهولة الهوية تساعدنا في إصلاح الأخطاء — ويمكنك إيقافها من الإعدادات ← حول.',
  },
})
