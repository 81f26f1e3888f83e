import type { CSSProperties } from 'react'
import { minuteClock } from '../../../core/state/minute_clock.ts'
import { useWatch } from '../../../core/state/react.tsx'
import styles from './now_progress_bar.module.css'

/** Shows how much of a programme is over, updated each minute. */
export function NowProgressBar({ start, stop }: { start: Date; stop: Date }) {
  const elapsedMs = useWatch(minuteClock).getTime() - start.getTime()
  const totalMs = stop.getTime() - start.getTime()
  const elapsed = totalMs > 0 ? Math.min(Math.max(elapsedMs / totalMs, 0), 1) : 0
  return <span className={styles.bar} style={{ '--elapsed': `${elapsed * 100}%` } as CSSProperties} aria-hidden />
}
