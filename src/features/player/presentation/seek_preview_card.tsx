import { useSyncExternalStore } from 'react'
import { formatClockDuration } from '../../../core/text/clock.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import type { HeldSeek } from './held_seek.ts'
import styles from './seek_preview_card.module.css'

/** Shows where a film will go on when the key or finger is released. */
export function SeekPreviewCard({ seek }: { seek: HeldSeek }) {
  const preview = useSyncExternalStore(seek.listen, () => seek.state)
  if (!preview) return null
  const { targetMs, startMs, durationMs } = preview
  const deltaMs = targetMs - startMs
  const details = [
    deltaMs !== 0 && (deltaMs > 0 ? '+' : '-') + formatClockDuration(Math.abs(deltaMs)),
    durationMs > 0 && formatClockDuration(durationMs),
  ]
  return (
    <div className={styles.place}>
      <div className={styles.card}>
        <div className={styles.target}>
          <Icon name={deltaMs > 0 ? 'skipForward' : 'skipBack'} size={20} mirrored className={styles.icon} />
          <span dir="ltr">{formatClockDuration(targetMs, durationMs)}</span>
        </div>
        <div className={styles.details} dir="ltr">
          {details.filter(Boolean).join('\u00a0 · \u00a0')}
        </div>
      </div>
    </div>
  )
}
