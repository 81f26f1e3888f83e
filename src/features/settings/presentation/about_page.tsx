import { portalWebAddress } from '../../../core/network/portal_address.ts'
import {
  crashReportsSetting,
  onboardingCompletedSetting,
  onboardingReplaySetting,
} from '../../../core/settings/app_settings.ts'
import { writeSettingWithReadBack } from '../../../core/settings/setting.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { packageInfo } from '../../../platform/services.ts'
import { useLanguage } from '../../../ui/language.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { ConfirmDialog } from '../../../ui/popups/confirm_dialog.tsx'
import { showAppDialog } from '../../../ui/popups/popups.tsx'
import { saveSettingWithNotice } from '../../../ui/popups/setting_notice.ts'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import {
  crashReportingActive,
  stopCrashReporting,
  sendTestCrashReport,
} from '../../diagnostics/application/crash_reports.ts'
import { PortalAccessRow } from './portal_access_row.tsx'
import { ActionRow } from './action_row.tsx'
import { sectionZone, SettingRow, SettingsRows, SettingsSwitchRow } from './settings_rows.tsx'

export function AboutPage() {
  const c = useContainer()
  const navigator = useNavigator()
  const text = texts(useLanguage())
  const version = useWatch(packageInfo)
  const portalSite = portalWebAddress()
  const askForOnboarding = async () => {
    const isSure = await showAppDialog<boolean>(navigator, () => (
      <ConfirmDialog title={text.onboardingTitle} message={text.onboardingMessage} yes={text.continue} />
    ))
    if (isSure !== true) return
    await writeSettingWithReadBack(c, onboardingReplaySetting, true)
    if (await saveSettingWithNotice(c, onboardingCompletedSetting, false)) navigator.go('/onboarding')
  }
  return (
    <SettingsRows
      zoneId={sectionZone('about')}
      rows={{
        'about.version': (
          <SettingRow
            icon="info"
            title={text.version}
            subtitle={
              version.status === 'data'
                ? text.versionAndBuild(version.value.version, version.value.buildNumber)
                : version.status === 'error'
                  ? text.unknown
                  : text.loading
            }
          />
        ),
        'about.portalKey': portalSite && <PortalAccessRow site={portalSite} />,
        'about.crashReports': (
          <SettingsSwitchRow
            icon="verify"
            title={text.reports}
            help={text.reportsHelp}
            states={[text.allowed, text.notAllowed]}
            setting={crashReportsSetting}
            value={useWatch(crashReportsSetting)}
            onSaved={(isAllowed) => {
              if (!isAllowed) stopCrashReporting(c)
            }}
          />
        ),
        'about.crashTest': useWatch(crashReportingActive) && (
          <ActionRow
            icon="diagnose"
            title={text.test}
            subtitle={text.testHint}
            help={text.testHelp}
            action={{ icon: 'forward', label: text.send, busyLabel: text.loading }}
            run={async () => void showAppSnackBar(c, (await sendTestCrashReport(c)) ? text.sent : text.notSent)}
          />
        ),
        'about.onboarding': (
          <SettingRow
            icon="reset"
            title={text.onboarding}
            subtitle={text.onboardingHint}
            help={text.onboardingHelp}
            onSelect={() => {
              askForOnboarding().catch(reportError)
            }}
          />
        ),
      }}
    />
  )
}

const texts = defineTexts({
  unknown: { en: 'Unknown', fr: 'Inconnue', es: 'Desconocida', ar: 'غير معروف' },
  version: { en: 'App version', fr: "Version de l'app", es: 'Versión de la app', ar: 'إصدار التطبيق' },
  versionAndBuild: {
    en: (version: string, build: string) => `${version} (build ${build})`,
    fr: (version, build) => `${version} (compilation ${build})`,
    es: (version, build) => `${version} (compilación ${build})`,
    ar: (version, build) => `${version} (build ${build})`,
  },
  reports: {
    en: 'Send crash reports',
    fr: 'Envoyer les rapports de plantage',
    es: 'Enviar informes de fallos',
    ar: 'إرسال تقارير الأعطال',
  },
  allowed: { en: 'Allowed', fr: 'Autorisé', es: 'Permitido', ar: 'مسموح' },
  notAllowed: { en: 'Not allowed', fr: 'Non autorisé', es: 'No permitido', ar: 'غير مسموح' },
  reportsHelp: {
    en: 'Lets the app send a crash report when it runs into a problem, so it can be fixed. Turning this off stops it straight away; turning it on starts the next time the app opens.',
    fr: "Permet à l'app d'envoyer un rapport quand elle rencontre un problème, pour qu'il soit corrigé. Le désactiver arrête l'envoi aussitôt ; l'activer prend effet à la prochaine ouverture de l'app.",
    es: 'Permite que la app envíe un informe cuando tiene un problema, para poder corregirlo. Al desactivarlo, deja de enviar enseguida; al activarlo, empieza la próxima vez que se abra la app.',
    ar: 'يتيح للتطبيق إرسال تقرير عندما يواجه مشكلة كي يمكن إصلاحها. إيقافه يسري فورًا، وتشغيله يبدأ عند فتح التطبيق في المرة القادمة.',
  },
  test: {
    en: 'Send a test report',
    fr: 'Envoyer un rapport de test',
    es: 'Enviar un informe de prueba',
    ar: 'إرسال تقرير تجريبي',
  },
  testHint: {
    en: 'Sends one test crash report',
    fr: 'Envoie un rapport de plantage de test',
    es: 'Envía un informe de fallo de prueba',
    ar: 'يرسل تقرير عطل تجريبيًا واحدًا',
  },
  testHelp: {
    en: 'Sends one harmless test report, to check that crash reports are working.',
    fr: 'Envoie un rapport de test sans conséquence, pour vérifier que les rapports de plantage fonctionnent.',
    es: 'Envía un informe de prueba inofensivo para comprobar que los informes de fallos funcionan.',
    ar: 'يرسل تقريرًا تجريبيًا غير ضار للتأكد من أن تقارير الأعطال تعمل.',
  },
  send: { en: 'Send', fr: 'Envoyer', es: 'Enviar', ar: 'إرسال' },
  sent: {
    en: 'Test report sent',
    fr: 'Rapport de test envoyé',
    es: 'Informe de prueba enviado',
    ar: 'أُرسل التقرير التجريبي',
  },
  notSent: {
    en: "Couldn't send the test report",
    fr: "Impossible d'envoyer le rapport de test",
    es: 'No se pudo enviar el informe de prueba',
    ar: 'تعذّر إرسال التقرير التجريبي',
  },
  onboarding: {
    en: 'Show onboarding again',
    fr: "Revoir l'introduction",
    es: 'Volver a ver la introducción',
    ar: 'عرض الجولة التعريفية مجددًا',
  },
  onboardingHint: {
    en: 'Walk through the welcome, privacy and quick-tour steps again.',
    fr: "Revois l'accueil, la note sur la confidentialité et la visite rapide.",
    es: 'Repasa la bienvenida, la nota de privacidad y la visita rápida.',
    ar: 'مرّ من جديد بخطوات الترحيب والخصوصية والجولة السريعة.',
  },
  onboardingHelp: {
    en: 'Plays the welcome walkthrough again from the first step.',
    fr: "Relance l'introduction depuis la première étape.",
    es: 'Vuelve a mostrar la introducción desde el primer paso.',
    ar: 'يعيد الجولة الترحيبية من خطوتها الأولى.',
  },
  onboardingTitle: {
    en: 'Show onboarding again?',
    fr: "Revoir l'introduction ?",
    es: '¿Volver a ver la introducción?',
    ar: 'عرض الجولة التعريفية مجددًا؟',
  },
  onboardingMessage: {
    en: 'Your existing playlists and settings stay — this just walks you through the welcome screens again.',
    fr: "Tes playlists et tes réglages restent : tu revois seulement les écrans d'accueil.",
    es: 'Tus listas y ajustes se quedan como están: solo volverás a ver las pantallas de bienvenida.',
    ar: 'تبقى قوائم تشغيلك وإعداداتك كما هي، وستمرّ فقط بشاشات الترحيب من جديد.',
  },
})
