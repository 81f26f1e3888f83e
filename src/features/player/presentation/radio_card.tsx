import { useSyncExternalStore } from 'react'
import { isTvLayout } from '../../../core/device/layout.ts'
import { useWatch } from '../../../core/state/react.tsx'
import { ChannelLogoTile } from '../../../ui/images/channel_logo_tile.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import { paneState } from '../../playback/application/players.ts'
import type { PlayerSession } from '../application/player_session.ts'
import { ProgrammeThere, titleOf } from './player_controls.tsx'
import styles from './radio_card.module.css'

/** Replaces the picture of a stream that has only sound: tells the channel, and what is on. */
export function RadioCard({ session, paneId }: { session: PlayerSession; paneId: number }) {
  const { channel, source } = useSyncExternalStore(session.listen, () => session.state)
  // Until the stream plays, a notice stands in the same place.
  const isThere = useWatch(paneState(paneId), (state) => 'positionMs' in state)
  const title = titleOf({ channel, source })
  const size = useLayout((screen) => (isTvLayout(screen) ? 144 : 72))
  if (!isThere) return null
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
