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
  // Its formats may be another country's than its language. A system that has neither leaves it to the user's.
  const own = navigator.language.startsWith(language) ? navigator.language : language
  const formats = document.documentElement.dataset.formats || own
  const { hourCycle } = new Intl.DateTimeFormat(formats, { hour: 'numeric' }).resolvedOptions()
  const use24Hour = hourCycle === 'h23' || hourCycle === 'h24'
  return (time: Date) => formatClockTime(time, use24Hour, labels)
})

export const useClockTime = () => useWatch(clockTime)

/** Changes at midnight, when "Today" is another day. */
const today = provider('today', (ref) => ref.watch(minuteClock).toDateString(), { keepMs: 0 })

/** Writes a time with its day: "Tomorrow, 20:15". */
export const dayAndTime = provider(
  'dayAndTime',
  (ref) => {
    const [language, time, now] = [ref.watch(appLanguage), ref.watch(clockTime), new Date(ref.watch(today))]
    return (at: Date) => joinDayAndTime(formatDayLabel(at, language, now), time(at), language)
  },
  { keepMs: 0 },
)
