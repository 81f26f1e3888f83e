import { provider } from '../core/state/container.ts'
import { useWatch } from '../core/state/react.tsx'
import { formatClockTime } from '../core/text/clock.ts'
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
