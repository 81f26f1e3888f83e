import { isNarrowPortrait } from '../../../core/device/layout.ts'
import { importFailureMessage } from '../../../core/errors/user_messages.ts'
import type { Async } from '../../../core/state/async.ts'
import { useWatch } from '../../../core/state/react.tsx'
import { defineTexts, type Language } from '../../../core/translations/languages.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import { SpinningIcon } from '../../../ui/controls/marks.tsx'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { messageContext } from '../../../ui/message_context.ts'
import { useLayout } from '../../../ui/theme/screen.ts'
import { accountEnd } from '../../catalogue/account_end.ts'
import { XtreamAccountEnded } from '../../catalogue/import_errors.ts'
import type { XtreamUserInfo } from '../../catalogue/application/playlist_manager.ts'
import styles from './connection_test_card.module.css'

/** Tells whether the login that is being typed works. */
export function ConnectionTestCard({
  isFormComplete,
  outcome,
  keepsRetry,
  retry,
}: {
  isFormComplete: boolean
  /** The result of the login's test. Null while there is nothing to test, or the test is about to start. */
  outcome: Async<XtreamUserInfo> | null
  keepsRetry: boolean
  retry: () => void
}) {
  const language = useLanguage()
  const text = texts(language)
  const context = useWatch(messageContext)
  const isUpright = useLayout(isNarrowPortrait)
  const { status, title, detail } = ((): { status: Status; title: string; detail?: string } => {
    switch (outcome?.status) {
      case undefined:
        return isFormComplete
          ? { status: 'idle', title: text.testing }
          : { status: 'idle', title: text.ready, detail: text.fillIn }
      case 'loading':
        return { status: 'pending', title: text.testing }
      case 'data': {
        const end = accountEnd(outcome.value.status, outcome.value.expires)
        return end
          ? { status: 'error', title: text.ended, detail: importFailureMessage(new XtreamAccountEnded(end), context) }
          : { status: 'success', title: text.connected, detail: accountSummaryText(outcome.value, language) }
      }
      case 'error':
        return { status: 'error', title: text.failed, detail: importFailureMessage(outcome.error, context) }
    }
  })()
  return (
    <div className={styles.card} data-status={status} data-upright={isUpright || undefined}>
      <span className={styles.icon}>
        {status === 'pending' ? <SpinningIcon name="working" size={24} /> : <Icon name={icons[status]} size={24} />}
      </span>
      <div className={styles.texts} role="status">
        <div className={styles.title}>{title}</div>
        {detail && (
          <div className={styles.detail} dir="auto">
            {detail}
          </div>
        )}
      </div>
      {(status === 'error' || (status === 'pending' && keepsRetry)) && (
        <FocusSurfaceButton label={text.testConnection} className={styles.retry} onSelect={retry}>
          <Icon name="refresh" size={18} />
          <span className="typeBodyStrong">{text.retry}</span>
        </FocusSurfaceButton>
      )}
    </div>
  )
}

type Status = 'idle' | 'pending' | 'success' | 'error'
const icons = { idle: 'verify', success: 'checked', error: 'failed' } as const

function accountSummaryText({ username, maxConnections, expires }: XtreamUserInfo, language: Language): string {
  const text = texts(language)
  const parts = [
    username && text.account + username,
    maxConnections !== null && text.maxStreams + maxConnections,
    // The date is kept left to right: behind Arabic words, it would run backwards.
    expires && `${text.expires}\u2066${formatAccountDate(expires)}\u2069`,
  ].filter(Boolean)
  return parts.length > 0 ? parts.join('  ·  ') : text.looksGood
}

function formatAccountDate(date: Date): string {
  const twoDigits = (part: number) => String(part).padStart(2, '0')
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`
}

const texts = defineTexts({
  ready: {
    en: 'Auto-verify ready',
    fr: 'Vérification auto prête',
    es: 'Verificación automática lista',
    ar: 'التحقق التلقائي جاهز',
  },
  fillIn: {
    en: "Fill in your credentials and we'll check the connection for you.",
    fr: 'Remplis tes identifiants et on vérifie la connexion pour toi.',
    es: 'Introduce tus credenciales y comprobaremos la conexión por ti.',
    ar: 'أدخل بياناتك وسنتحقق من الاتصال نيابةً عنك.',
  },
  testing: { en: 'Testing…', fr: 'Test en cours…', es: 'Probando…', ar: 'جارٍ الاختبار…' },
  connected: { en: 'Connected', fr: 'Connecté', es: 'Conectado', ar: 'تم الاتصال' },
  ended: {
    en: "This account isn't active",
    fr: "Ce compte n'est pas actif",
    es: 'Esta cuenta no está activa',
    ar: 'هذا الحساب غير نشط',
  },
  failed: { en: 'Connection failed', fr: 'Échec de la connexion', es: 'Error de conexión', ar: 'فشل الاتصال' },
  testConnection: {
    en: 'Test connection',
    fr: 'Tester la connexion',
    es: 'Probar conexión',
    ar: 'اختبار الاتصال',
  },
  account: { en: 'Account: ', fr: 'Compte : ', es: 'Cuenta: ', ar: 'الحساب: ' },
  maxStreams: {
    en: 'Max simultaneous streams: ',
    fr: 'Flux simultanés max : ',
    es: 'Máx. de flujos simultáneos: ',
    ar: 'أقصى عدد للبث المتزامن: ',
  },
  expires: { en: 'Expires: ', fr: 'Expire : ', es: 'Caduca: ', ar: 'ينتهي: ' },
  looksGood: {
    en: 'Credentials look good.',
    fr: 'Identifiants valides.',
    es: 'Las credenciales son correctas.',
    ar: 'بيانات الاعتماد سليمة.',
  },
})
