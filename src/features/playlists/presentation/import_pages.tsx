import { useState, type ReactNode } from 'react'
import { AppLogger } from '../../../core/log/logger.ts'
import { importFailureMessage, userMessageForError } from '../../../core/errors/user_messages.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { localizations } from '../../../core/translations/app_localizations.ts'
import { defineTexts, formatCount, type Language } from '../../../core/translations/languages.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import { SpinningIcon } from '../../../ui/controls/marks.tsx'
import type { IconName } from '../../../ui/icons/glyphs.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { ActionRowOrColumn } from '../../../ui/layout/action_row_or_column.tsx'
import { messageContext } from '../../../ui/message_context.ts'
import {
  ImportCancelled,
  importPhases,
  type AddPlaylistResult,
  type ImportPhase,
  type PhaseProgress,
} from '../../catalogue/application/playlist_import.ts'
import { importProgressState, requestImportCancel } from '../../catalogue/application/playlist_import_state.ts'
import { importPhaseTitle, phaseFraction, phaseStatusText } from './import_labels.ts'
import styles from './import_pages.module.css'

export function ImportProgressPanel({ runInBackground }: { runInBackground: () => void }) {
  const c = useContainer()
  const text = texts(useLanguage())
  const progress = useWatch(importProgressState)
  const [isCancelling, setCancelling] = useState(false)
  const cancel = () => {
    setCancelling(true)
    requestImportCancel(c).catch((error: unknown) => {
      AppLogger.warn('the import could not be cancelled', error)
      setCancelling(false)
    })
  }
  return (
    <ImportPage icon="import" title={text.importing}>
      <div className={styles.phases}>
        {importPhases.map((phase) => (
          <ImportPhaseRow key={phase} phase={phase} progress={progress[phase]} />
        ))}
      </div>
      <div className={styles.actions}>
        <ActionRowOrColumn spacing={8}>
          <FocusSurfaceButton label={text.runInBackground} autofocus onSelect={runInBackground} />
          <FocusSurfaceButton
            label={text.cancel}
            className={styles.cancel}
            // Cancelling takes effect when the running phase has ended.
            disabled={isCancelling}
            onSelect={cancel}
          />
        </ActionRowOrColumn>
      </div>
    </ImportPage>
  )
}

function ImportPhaseRow({ phase, progress }: { phase: ImportPhase; progress: PhaseProgress }) {
  const context = useWatch(messageContext)
  return (
    <div className={styles.phase} data-status={progress.status}>
      <span className={styles.phaseIcon}>
        {progress.status === 'running' ? (
          <SpinningIcon name="working" size={22} />
        ) : (
          <Icon name={phaseIcons[progress.status]} size={22} />
        )}
      </span>
      <div className={styles.phaseTexts}>
        <div className={styles.phaseTitle}>{importPhaseTitle(phase, context.language)}</div>
        <div className={styles.phaseStatus}>{phaseStatusText(phase, progress, context)}</div>
        {progress.status === 'running' && <ProgressBar fraction={phaseFraction(progress) || null} />}
      </div>
    </div>
  )
}

const phaseIcons = { pending: 'waiting', complete: 'checked', failed: 'failed' } as const

/** Shows how much is done. Without a fraction, it only shows that something goes on. */
export function ProgressBar({ fraction }: { fraction: number | null }) {
  return (
    <div className={styles.track}>
      <div
        className={styles.bar}
        data-endless={fraction === null || undefined}
        style={fraction === null ? undefined : { scale: `${fraction} 1` }}
      />
    </div>
  )
}

export function ImportResultPage({ result, close }: { result: AddPlaylistResult; close: () => void }) {
  const context = useWatch(messageContext)
  const { language } = context
  const text = texts(language)
  const progress = useWatch(importProgressState)
  const [areWarningsShown, showWarnings] = useState(false)
  const { channelsAdded, categoriesAdded, durationMs } = result.report
  const { movieCount, seriesCount } = localizations(language)
  const titles = [
    { count: progress.movies.count, some: movieCount },
    { count: progress.series.count, some: seriesCount },
  ].flatMap(({ count, some }) => (count > 0 ? some(count, formatCount(language, count)) : []))
  const warnings = [
    ...result.warnings.map((error) => text.partlyFailed + userMessageForError(error, context)),
    // Names films or series that couldn't be read. The playlist is added without them, and the user would otherwise
    // find out on an empty page.
    ...(['movies', 'series'] as const)
      .filter((phase) => progress[phase].status === 'failed')
      .map((phase) => `${importPhaseTitle(phase, language)}: ${phaseStatusText(phase, progress[phase], context)}`),
  ]
  const warningsLabel = text.viewWarnings(warnings.length)
  return (
    <ImportPage icon="checked" tone="success" title={text.added}>
      <p className={styles.message}>
        {localizations(language).playlistImportSummary(channelsAdded, categoriesAdded, durationMs)}
      </p>
      {titles.length > 0 && <p className={styles.message}>{titles.join(' · ')}</p>}
      {warnings.length > 0 && (
        <FocusSurfaceButton
          label={warningsLabel}
          tone="clear"
          className={styles.warningsToggle}
          selected={areWarningsShown}
          onSelect={() => showWarnings(!areWarningsShown)}
        >
          <Icon name="failed" size={18} />
          <span>{warningsLabel}</span>
        </FocusSurfaceButton>
      )}
      {areWarningsShown && (
        <ul className={styles.warnings}>
          {warnings.map((warning) => (
            <li key={warning}>{warning}</li>
          ))}
        </ul>
      )}
      <div className={styles.actions}>
        <FocusSurfaceButton label={text.done} tone="accent" autofocus onSelect={close} />
      </div>
    </ImportPage>
  )
}

export function ImportFailurePage({
  failure,
  isOverForm,
  close,
}: {
  failure: unknown
  /** Whether the form with what the user has typed is still open behind the dialog. */
  isOverForm: boolean
  close: () => void
}) {
  const context = useWatch(messageContext)
  const text = texts(context.language)
  const isCancelled = failure instanceof ImportCancelled
  const message = () => {
    if (!isCancelled) return importFailureMessage(failure, context)
    if (failure.isKept) return text.kept
    return isOverForm ? `${text.notAdded} ${text.stillInForm}` : text.notAdded
  }
  return (
    <ImportPage
      icon={isCancelled ? 'cancelled' : 'failed'}
      tone={isCancelled ? undefined : 'error'}
      title={isCancelled ? text.cancelled : text.failed}
    >
      <p className={styles.message}>{message()}</p>
      <div className={styles.actions}>
        <FocusSurfaceButton label={text.close} autofocus onSelect={close} />
      </div>
    </ImportPage>
  )
}

export const importingText = (language: Language) => texts(language).importing

function ImportPage({
  icon,
  tone,
  title,
  children,
}: {
  icon: IconName
  tone?: 'success' | 'error'
  title: string
  children: ReactNode
}) {
  return (
    <div className={styles.page}>
      <header className={styles.header} data-tone={tone}>
        <Icon name={icon} size={32} />
        <h2 className={styles.title}>{title}</h2>
      </header>
      {children}
    </div>
  )
}

const texts = defineTexts({
  importing: {
    en: 'Importing playlist…',
    fr: 'Importation de la playlist…',
    es: 'Importando lista…',
    ar: 'جارٍ استيراد قائمة التشغيل…',
  },
  runInBackground: {
    en: 'Run in background',
    fr: 'Continuer en arrière-plan',
    es: 'Seguir en segundo plano',
    ar: 'المتابعة في الخلفية',
  },
  added: { en: 'Playlist added', fr: 'Playlist ajoutée', es: 'Lista añadida', ar: 'تمت إضافة قائمة التشغيل' },
  partlyFailed: {
    en: 'Some post-import steps failed but channels imported: ',
    fr: 'Les chaînes sont importées, mais certaines étapes suivantes ont échoué : ',
    es: 'Los canales se han importado, pero algunos pasos posteriores han fallado: ',
    ar: 'تم استيراد القنوات، لكن بعض الخطوات اللاحقة فشلت: ',
  },
  viewWarnings: {
    en: (count: number) => `View import warnings (${count})`,
    fr: (count) => `Voir les avertissements d'importation (${count})`,
    es: (count) => `Ver advertencias de importación (${count})`,
    ar: (count) => `عرض تحذيرات الاستيراد (${count})`,
  },
  failed: { en: 'Import failed', fr: "Échec de l'importation", es: 'Error al importar', ar: 'فشل الاستيراد' },
  cancelled: {
    en: 'Import cancelled',
    fr: 'Importation annulée',
    es: 'Importación cancelada',
    ar: 'أُلغي الاستيراد',
  },
  notAdded: {
    en: 'The playlist was not added.',
    fr: "La playlist n'a pas été ajoutée.",
    es: 'La lista no se ha añadido.',
    ar: 'لم تتم إضافة قائمة التشغيل.',
  },
  kept: {
    en: 'The playlist stays. What is missing comes with its next refresh.',
    fr: 'La playlist est conservée. Ce qui manque arrivera à sa prochaine actualisation.',
    es: 'La lista se conserva. Lo que falta llegará la próxima vez que se actualice.',
    ar: 'تبقى قائمة التشغيل كما هي. وسيصل ما ينقصها مع تحديثها التالي.',
  },
  stillInForm: {
    en: 'Your details are still in the form if you want to try again.',
    fr: 'Tes informations sont toujours dans le formulaire si tu veux réessayer.',
    es: 'Tus datos siguen en el formulario por si quieres volver a intentarlo.',
    ar: 'ما زالت بياناتك في النموذج إن أردت المحاولة مجددًا.',
  },
})
