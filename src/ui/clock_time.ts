import { provider } from '../core/state/container.ts'
import { minuteClock } from '../core/state/minute_clock.ts'
import { useWatch } from '../core/state/react.tsx'
import { formatClockTime } from '../core/text/clock.ts'
import { formatDayLabel, joinDayAndTime } from '../core/text/day_label.ts'
import { dayPeriodLabels } from '../core/translations/languages.ts'
import { appLanguage } from './language.ts'

/** Writes a time of day as the device does: "19:30" or "7:30 PM". In any language it reads from left to right. */
export const clockTime = provider('clockTime', (ref) => {
  const language = ref.watch(appLanguage)
  const labels = dayPeriodLabels(language)
  // `data-formats` is the locale in which the system writes times, such as "de-DE", whatever its language is. Where it
  // is empty, the language decides.
  const own = navigator.language.startsWith(language) ? navigator.language : language
  const formats = document.documentElement.dataset.formats || own
  const { hourCycle } = new Intl.DateTimeFormat(formats, { hour: 'numeric' }).resolvedOptions()
  const use24Hour = hourCycle === 'h23' || hourCycle === 'h24'
  return (time: Date) => formatClockTime(time, use24Hour, labels)
})

export const useClockTime = () => useWatch(clockTime)

/** Today's date. It changes at midnight, and with it what "Today" and "Tomorrow" mean. */
export const today = provider('today', (ref) => ref.watch(minuteClock).toDateString(), { keepMs: 0 })

/** Writes a time with its day: "Tomorrow, 20:15". */
export const dayAndTime = provider(
  'dayAndTime',
  (ref) => {
    const [language, time, now] = [ref.watch(appLanguage), ref.watch(clockTime), new Date(ref.watch(today))]
    return (at: Date) => joinDayAndTime(formatDayLabel(at, language, now), time(at), language)
  },
  { keepMs: 0 },
)
