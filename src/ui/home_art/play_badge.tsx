import { Icon } from '../icons/icon.tsx'
import styles from './play_badge.module.css'

/** Shows for two seconds that OK plays what is shown; again when `trigger` changes. */
export function PlayBadge({ trigger }: { trigger: string | number }) {
  return (
    <div key={trigger} className={styles.badge} aria-hidden>
      <Icon name="play" size={28} />
    </div>
  )
}
