/*
 * Shows a small notice over a pane while the picture is connecting, reconnecting, buffering or
 * paused. `waitingState` reduces the pane's player state to what the notice needs, and the phase
 * then picks the markup. While a retry is due, `Countdown` keeps its own clock and renders the
 * seconds left.
 */
import { useEffect, useState } from 'react'
import { useWatch } from '../../../core/state/react.tsx'
import { withinSeconds } from '../../../core/translations/app_localizations.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import { SpinningIcon } from '../../../ui/controls/marks.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { paneState } from '../../playback/application/players.ts'
import type { PlayerState } from '../../playback/application/player_state.ts'
import { lacksPicture } from './status_content.ts'
import styles from './status_notice.module.css'

/** Tells why the picture doesn't move. All reasons but a pause pass by themselves. */
export function StatusNotice({ paneId }: { paneId: number }) {
  const state = useWatch(paneState(paneId), waitingState)
  const text = texts(useLanguage())
  switch (state?.phase) {
    case 'opening':
      return <Notice text={text.connecting} />
    case 'retrying':
      return <Countdown dueAt={state.dueAt} attempt={state.attempt} />
    case 'stalled':
      return (
        <div className={styles.buffering} role="status">
          <SpinningIcon name="working" size={20} />
          {text.buffering}
        </div>
      )
    case 'paused':
      return (
        <div className={styles.paused} role="status">
          <Icon name="pause" size={20} />
          {text.paused}
        </div>
      )
    // Also reached when `waitingState` gave null, as the phase is undefined then.
    default:
      return null
  }
}

/**
 * The states `stalled` and `paused` without their positions, so that a new position doesn't render the notice again.
 */
const [stalled, paused] = [{ phase: 'stalled' }, { phase: 'paused' }] as const

/**
 * Returns shared constants for `stalled` and `paused`, so the watched value keeps its identity
 * while the position moves on.
 */
function waitingState(state: PlayerState) {
  if (state.phase === 'stalled') return stalled
  if (state.phase === 'paused') return paused
  const isWaiting = state.phase === 'opening' || state.phase === 'retrying'
  // Once a lasting failure has its panel, the notice gives way, so the two don't tell of the same
  // retry at once.
  return isWaiting && !lacksPicture(state) ? state : null
}

function Notice({ text }: { text: string }) {
  return (
    <div className={styles.notice} role="status">
      <SpinningIcon name="working" size={20} />
      {text}
    </div>
  )
}

/** How many tries come fast. After them, a panel tells what is wrong. */
const fastTries = 5

function Countdown({ dueAt, attempt }: { dueAt: Date; attempt: number }) {
  const text = texts(useLanguage())
  const [now, setNow] = useState(() => Date.now())
  useEffect(() => {
    // Four ticks a second keep the shown number close to the real time, even if a tick comes late.
    // The cleanup stops the timer when the countdown goes away.
    const timer = setInterval(() => setNow(Date.now()), 250)
    return () => clearInterval(timer)
  }, [])
  // Rounds up and keeps the result within 0 to 60: 2300 ms left shows 3, and a due time that has
  // passed shows 0 rather than a negative number.
  const seconds = Math.min(Math.max(Math.ceil((dueAt.getTime() - now) / 1000), 0), 60)
  return <Notice text={text.reconnecting(seconds, attempt, fastTries)} />
}

const texts = defineTexts({
  paused: { en: 'Paused', fr: 'En pause', es: 'En pausa', ar: 'متوقف مؤقتاً' },
  buffering: {
    en: 'Buffering…',
    fr: 'Mise en mémoire tampon…',
    es: 'Almacenando en búfer…',
    ar: 'جارٍ التخزين المؤقت…',
  },
  reconnecting: {
    // The parameter types stand only here. The other languages take theirs from this entry.
    en: (seconds: number, attempt: number, of: number) =>
      `Reconnecting in ${withinSeconds.en(seconds)}… (attempt ${attempt} of ${of})`,
    fr: (seconds, attempt, of) => `Reconnexion dans ${withinSeconds.fr(seconds)}… (tentative ${attempt} sur ${of})`,
    es: (seconds, attempt, of) => `Reconectando en ${withinSeconds.es(seconds)}… (intento ${attempt} de ${of})`,
    ar: (seconds, attempt, of) => `إعادة الاتصال خلال ${withinSeconds.ar(seconds)}… (المحاولة ${attempt} من ${of})`,
  },
})
