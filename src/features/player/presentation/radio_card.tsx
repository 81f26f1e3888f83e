import { useSyncExternalStore } from 'react'
import { isTvLayout } from '../../../core/device/layout.ts'
import { ChannelLogoTile } from '../../../ui/images/channel_logo_tile.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import type { PlayerSession } from '../application/player_session.ts'
import { ProgrammeThere, titleOf } from './player_controls.tsx'
import styles from './radio_card.module.css'

/** Stands in for the picture of what has none: whose sound that is, and what is on. */
export function RadioCard({ session }: { session: PlayerSession }) {
  const { channel, source } = useSyncExternalStore(session.listen, () => session.state)
  const title = titleOf({ channel, source })
  const size = useLayout((screen) => (isTvLayout(screen) ? 144 : 72))
  return (
    <div className={styles.card}>
      {channel && <ChannelLogoTile name={title!} address={channel.logoUrl} size={size} radius={16} />}
      <div className={styles.title} dir="auto">
        {title}
      </div>
      <ProgrammeThere channel={channel} source={source} />
    </div>
  )
}
