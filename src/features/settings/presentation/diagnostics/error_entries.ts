/*
 * Turns stored error log entries into what the screen and the clipboard need. The screen gets a
 * sentence in the user's language and a short time, while the clipboard gets the stored message
 * with a full timestamp. Entries carry no id, so their list keys are made from their times.
 */
import { failureSentence, isFailureKind } from '../../../../core/errors/stream_failure.ts'
import type { ErrorLogEntry } from '../../../../core/errors/error_log.ts'
import { localIsoTime } from '../../../../core/text/clock.ts'
import { countedSeconds } from '../../../../core/translations/app_localizations.ts'
import { defineTexts, type Language } from '../../../../core/translations/languages.ts'

/** Month, day and time, such as "3/7 21:04". */
export function shortTime(time: Date): string {
  // Only the minutes are padded: five past nine in the morning reads "9:05".
  const minutes = String(time.getMinutes()).padStart(2, '0')
  return `${time.getMonth() + 1}/${time.getDate()} ${time.getHours()}:${minutes}`
}

/** What went wrong, in the user's language. The stored message is in English, for whoever helps him. */
export function errorSentence({ reasonKey, reasonNumber, message }: ErrorLogEntry, language: Language): string {
  // Stream failures have their sentences in the core module, so they are tried first. The table
  // below is for the remaining reasons.
  if (isFailureKind(reasonKey)) {
    return failureSentence({ kind: reasonKey, message, httpStatus: reasonNumber ?? null }, language)
  }
  // A key without a text here gives the stored message. A missing number is passed on as 0, so the
  // sentence functions can rely on getting a number.
  return texts(language)[reasonKey ?? '']?.(reasonNumber ?? 0) ?? message
}

/** The entry's text for the clipboard. */
export function entryText({ time, channelId, channelName, message }: ErrorLogEntry): string {
  const channel = channelName === null ? '(no channel)' : `${channelName} (id ${channelId})`
  return `[${localIsoTime(time).replace('T', ' ')}] ${channel}\n${message}`
}

/**
 * The keys of the entries, made from their times. Where some have the same time, a new entry doesn't change the keys of
 * the older ones.
 */
export function entryKeys(entries: readonly ErrorLogEntry[]): string[] {
  const seen = new Map<number, number>()
  // Counts from the oldest entry, which is last in the list. For three entries C, B, A of the same
  // moment t, A gets `log.t`, B `log.t.1` and C `log.t.2`. Counting from the newest would shift
  // the older keys with each arrival. toReversed copies, so the caller's list keeps its order.
  const keys = entries.toReversed().map(({ time }) => {
    const moment = time.getTime()
    const before = seen.get(moment) ?? 0
    seen.set(moment, before + 1)
    return `log.${moment}${before > 0 ? `.${before}` : ''}`
  })
  // Back to the order of the entries, so that keys[i] belongs to entries[i].
  return keys.reverse()
}

/**
 * Sentences by reason key. Each takes the entry's reasonNumber, whose meaning depends on the key:
 * seconds for `open_timed_out`, failed attempts for `reconnect_exhausted`. The others ignore it.
 */
const texts = defineTexts<Record<string, (count: number) => string>>({
  content_not_found: {
    en: () => 'Content not found — the item is no longer in the catalogue',
    fr: () => "Contenu introuvable : il n'est plus dans le catalogue",
    es: () => 'Contenido no encontrado: ya no está en el catálogo',
    ar: () => 'المحتوى غير موجود، فلم يعد في الكتالوج',
  },
  invalid_source: {
    en: () => 'The source could not be opened',
    fr: () => "La source n'a pas pu être ouverte",
    es: () => 'No se pudo abrir la fuente',
    ar: () => 'تعذّر فتح المصدر',
  },
  recording_missing: {
    en: () => 'That recording is missing from the library, or has no file',
    fr: () => "Cet enregistrement a disparu de la bibliothèque, ou n'a aucun fichier",
    es: () => 'Esa grabación falta en la biblioteca, o no tiene archivo',
    ar: () => 'هذا التسجيل مفقود من المكتبة، أو لا يملك ملفاً',
  },
  recording_file_missing: {
    en: () => 'The recording file is no longer on disk',
    fr: () => "Le fichier de l'enregistrement n'est plus sur le disque",
    es: () => 'El archivo de la grabación ya no está en el disco',
    ar: () => 'لم يعد ملف التسجيل موجوداً على القرص',
  },
  open_timed_out: {
    // countedSeconds supplies the number together with its unit, so 12 gives "within 12 seconds".
    en: (seconds) => `The stream did not start within ${countedSeconds.en(seconds)}`,
    fr: (seconds) => `Le flux n'a pas démarré en ${countedSeconds.fr(seconds)}`,
    es: (seconds) => `La emisión no empezó en ${countedSeconds.es(seconds)}`,
    ar: (seconds) => `لم يبدأ البث خلال ${countedSeconds.ar(seconds)}`,
  },
  reconnect_exhausted: {
    en: (times) => `Reconnect failed ${times} times in a row — still retrying slowly`,
    fr: (times) => `La reconnexion a échoué ${times} fois de suite ; nouveaux essais plus espacés`,
    es: (times) => `La reconexión falló ${times} veces seguidas; se sigue intentando más despacio`,
    ar: (times) => `فشلت إعادة الاتصال ${times} مرات متتالية، وما زالت المحاولات مستمرة ببطء`,
  },
  picture_frozen: {
    en: () => 'The picture stopped while the sound kept playing',
    fr: () => "L'image s'est figée alors que le son continuait",
    es: () => 'La imagen se detuvo mientras el sonido seguía',
    ar: () => 'توقفت الصورة بينما استمر الصوت',
  },
})
