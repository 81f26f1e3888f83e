import { counted } from '../core/translations/counted.ts'
import { defineTexts, type Language } from '../core/translations/languages.ts'

/** Writes how long ago a moment was, in a few letters. A moment in the future counts as now. */
export function relativeAgoText(moment: Date, language: Language, now = new Date()): string {
  const text = ages(language)
  const minutes = Math.floor((now.getTime() - moment.getTime()) / 60_000)
  if (minutes < 1) return text.now
  if (minutes < 60) return text.minutes(minutes)
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return text.hours(hours)
  const days = Math.floor(hours / 24)
  return days < 30 ? text.days(days) : text.months(Math.round(days / 30))
}

const ages = defineTexts({
  now: { en: 'just now', fr: "à l'instant", es: 'justo ahora', ar: 'الآن' },
  minutes: counted({ en: '{n}m ago', fr: 'il y a {n} min', es: 'hace {n} min', ar: 'قبل {n} د' }),
  hours: counted({ en: '{n}h ago', fr: 'il y a {n} h', es: 'hace {n} h', ar: 'قبل {n} س' }),
  days: counted({ en: '{n}d ago', fr: 'il y a {n} j', es: 'hace {n} d', ar: 'قبل {n} ي' }),
  months: counted({
    en: '{n}mo ago',
    fr: 'il y a {n} mois',
    es: { one: 'hace 1 mes', other: 'hace {n} meses' },
    ar: 'قبل {n} ش',
  }),
})
