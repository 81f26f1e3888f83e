/*
 * Shows how the time of the latest guide refresh was spent, step by step. The row watches two
 * records, the last attempt and the last success, and draws each with the same block. The second
 * appears only when the last attempt failed, as it would otherwise repeat the first.
 */
import { useWatch } from '../../../../core/state/react.tsx'
import { localizations } from '../../../../core/translations/app_localizations.ts'
import { defineTexts, formatCount, type Language } from '../../../../core/translations/languages.ts'
import { Icon } from '../../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../../ui/language.ts'
import {
  lastEpgRefresh,
  lastSuccessfulEpgRefresh,
  type EpgRefreshTimings,
} from '../../../epg/application/epg_refresh_timings.ts'
import { ReadingRow } from './reading_row.tsx'
import styles from './diagnostics.module.css'
import { shortTime } from './error_entries.ts'

/** Tells how long the steps of the last guide refresh took. If it failed, the last good refresh is shown too. */
export function GuideTimingsRow() {
  const language = useLanguage()
  const text = texts(language)
  // Empty until a refresh has been recorded, and then the row shows only the `none` text.
  const last = useWatch(lastEpgRefresh)
  // Watched even when it isn't shown, since hooks must run in the same order on each render.
  const lastGood = useWatch(lastSuccessfulEpgRefresh)
  // There are four cases. Without any attempt there is one faint line, and after a success one
  // block. After a failure the failed block is followed by the last good one, or by its heading
  // and a line saying that there is none.
  return (
    <ReadingRow icon="guide" title={text.title} subtitle={text.hint}>
      {last ? (
        <Timings title={text.last} timings={last} language={language} />
      ) : (
        <p className={styles.faint}>{text.none}</p>
      )}
      {last &&
        !last.success &&
        (lastGood ? (
          <Timings title={text.lastGood} timings={lastGood} language={language} />
        ) : (
          <>
            <h3 className={styles.heading}>{text.lastGood}</h3>
            <p className={styles.faint}>{text.noGood}</p>
          </>
        ))}
    </ReadingRow>
  )
}

/**
 * One refresh: its heading, its outcome with the time it ended, the steps on one line and, after a
 * success, the counts. It relies only on the record it is given, so the same code serves both the
 * last attempt and the last good one.
 */
function Timings({ title, timings, language }: { title: string; timings: EpgRefreshTimings; language: Language }) {
  const text = texts(language)
  const { success, downloadMs, parseMs, dbWriteMs, totalMs, programmesWritten, channelsMatched } = timings
  // A value that can't be read as a date gives an invalid Date rather than an exception. The check
  // for NaN below then leaves the time out, where shortTime would give "NaN/NaN NaN:NaN".
  const completedAt = new Date(timings.completedAt)
  // The labels don't follow the field names: `fetch` goes with downloadMs, which according to the
  // hint includes the XML parsing, and `decode` goes with parseMs. `as const` keeps each pair a
  // tuple, so `ms` is typed as a number when the pairs are taken apart.
  const steps = [
    [text.fetch, downloadMs],
    [text.decode, parseMs],
    [text.write, dbWriteMs],
    [text.total, totalMs],
  ] as const
  // Each time is cut to whole milliseconds on its own, and the total is a stored reading, not a
  // sum made here. Steps of 10.6, 20.6 and 5.6 with a total of 36.8 show as 10, 20, 5 and 36, so
  // the parts may seem to fall short.
  return (
    <>
      <h3 className={styles.heading}>{title}</h3>
      <p className={styles.result} data-quality={success ? 'good' : 'bad'}>
        <Icon name={success ? 'checked' : 'failed'} size={20} />
        {success ? text.completed : text.failed}
        {!Number.isNaN(completedAt.getTime()) && <span className={styles.faint}>{shortTime(completedAt)}</span>}
      </p>
      <p className={styles.faint}>
        {steps.map(([step, ms]) => `${step}: ${localizations(language).milliseconds(Math.trunc(ms))}`).join(' · ')}
      </p>
      {/* Shown only after a success, since a failed refresh leaves the guide as it was. */}
      {success && (
        <p className={styles.faint}>
          {text.written(formatCount(language, programmesWritten), formatCount(language, channelsMatched))}
        </p>
      )}
    </>
  )
}

/**
 * `hint` quotes the label `fetch` word for word in each language, so the two have to be changed
 * together or the explanation will point at a step the user can't find.
 */
const texts = defineTexts({
  title: {
    en: 'Last guide update',
    fr: 'Dernière mise à jour du guide',
    es: 'Última actualización de la guía',
    ar: 'آخر تحديث للدليل',
  },
  hint: {
    en: 'Where the time went on the most recent guide refresh. "Fetch, unzip & parse" bundles the network request with XML parsing as one number — a high value doesn\'t necessarily mean a slow network.',
    fr: "Où est passé le temps lors de la dernière actualisation du guide. « Récupération, décompression et analyse » réunit la requête réseau et l'analyse du XML : une valeur élevée ne veut pas forcément dire un réseau lent.",
    es: 'En qué se fue el tiempo en la última actualización de la guía. «Descarga, descompresión y análisis» une la petición de red y el análisis del XML: un valor alto no significa por fuerza una red lenta.',
    ar: 'أين ذهب الوقت في آخر تحديث للدليل. «الجلب وفك الضغط والتحليل» يجمع طلب الشبكة وتحليل XML في رقم واحد، فالقيمة العالية لا تعني بالضرورة شبكة بطيئة.',
  },
  none: {
    en: 'No guide refresh recorded yet.',
    fr: 'Aucune actualisation du guide enregistrée.',
    es: 'Aún no hay ninguna actualización de la guía registrada.',
    ar: 'لم يُسجَّل أي تحديث للدليل بعد.',
  },
  last: { en: 'Last attempt', fr: 'Dernière tentative', es: 'Último intento', ar: 'آخر محاولة' },
  lastGood: {
    en: 'Last successful refresh',
    fr: 'Dernière actualisation réussie',
    es: 'Última actualización correcta',
    ar: 'آخر تحديث ناجح',
  },
  noGood: {
    en: 'No successful guide refresh yet.',
    fr: 'Aucune actualisation du guide réussie.',
    es: 'Aún no hay ninguna actualización correcta de la guía.',
    ar: 'لم ينجح أي تحديث للدليل بعد.',
  },
  completed: {
    en: 'Refresh completed',
    fr: 'Actualisation terminée',
    es: 'Actualización terminada',
    ar: 'اكتمل التحديث',
  },
  failed: { en: 'Refresh failed', fr: "Échec de l'actualisation", es: 'La actualización falló', ar: 'فشل التحديث' },
  fetch: {
    en: 'Fetch, unzip & parse',
    fr: 'Récupération, décompression et analyse',
    es: 'Descarga, descompresión y análisis',
    ar: 'الجلب وفك الضغط والتحليل',
  },
  decode: { en: 'Decode', fr: 'Décodage', es: 'Decodificación', ar: 'فك الترميز' },
  write: { en: 'Write', fr: 'Écriture', es: 'Escritura', ar: 'الكتابة' },
  total: { en: 'Total', fr: 'Total', es: 'Total', ar: 'الإجمالي' },
  written: {
    // Both parameters are strings because the counts have already been through formatCount for the
    // language. The order matters, programmes first and channels second, and swapped arguments
    // would still pass the type check.
    en: (programmes: string, channels: string) =>
      `${programmes} programmes written · ${channels} of your channels have guide data`,
    fr: (programmes, channels) => `${programmes} programmes écrits · ${channels} de tes chaînes ont un guide`,
    es: (programmes, channels) => `${programmes} programas escritos · ${channels} de tus canales tienen guía`,
    ar: (programmes, channels) => `كُتب ${programmes} برنامج · ${channels} من قنواتك لديها بيانات دليل`,
  },
})
