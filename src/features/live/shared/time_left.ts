import { minuteClock } from '../../../core/state/minute_clock.ts'
import { useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { useLanguage } from '../../../ui/language.ts'

/** Gives a function that says how long a programme still runs, such as "5m left". Renders anew each minute. */
export function useTimeLeft(): (stop: Date) => string {
  const now = useWatch(minuteClock)
  const text = texts(useLanguage())
  return (stop) => {
    const minutes = Math.floor((stop.getTime() - now.getTime()) / 60_000)
    return minutes < 1 ? text.endingNow : text.left(Math.floor(minutes / 60), minutes % 60)
  }
}

const texts = defineTexts({
  endingNow: { en: 'ending now', fr: 'se termine', es: 'termina ya', ar: 'ينتهي الآن' },
  left: {
    en: (h: number, m: number) => `${parts(h && `${h}h`, m && `${m}m`)} left`,
    fr: (h, m) => `encore ${parts(h && `${h} h`, m && `${m} min`)}`,
    es: (h, m) => `${h + m === 1 ? 'queda' : 'quedan'} ${parts(h && `${h} h`, m && `${m} min`)}`,
    ar: (h, m) => `بقي ${parts(h && `${h} س`, m && `${m} د`)}`,
  },
})

const parts = (...some: (string | 0)[]) => some.filter(Boolean).join(' ')
