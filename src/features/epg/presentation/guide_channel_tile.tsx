import { normalisedTitle } from '../../../core/text/title.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { PressableSurface } from '../../../ui/controls/pressable_surface.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { ChannelLogoTile } from '../../../ui/images/channel_logo_tile.tsx'
import { channelNumberText } from '../../library/shared/channel_title.tsx'
import styles from './guide_channel_tile.module.css'
import type { GuideMetrics } from './guide_metrics.ts'

/** The channel at the start of a row of the guide. A press plays it. */
export function GuideChannelTile({
  channel,
  number,
  metrics: { logoSize },
  node,
  onSelect,
}: {
  channel: ListedChannel
  /** The number that the user can type for the channel. */
  number: number | undefined
  metrics: GuideMetrics
  node: FocusNode
  onSelect: () => void
}) {
  const { title } = normalisedTitle(channel)
  return (
    <PressableSurface node={node} label={title} radius={12} className={styles.tile} onSelect={onSelect}>
      {logoSize > 0 && <ChannelLogoTile name={title} address={channel.logoUrl} size={logoSize} />}
      <span className={styles.texts}>
        <span className={styles.name} dir="auto">
          {title}
        </span>
        {number !== undefined && <span className={styles.number}>{channelNumberText(number)}</span>}
      </span>
    </PressableSurface>
  )
}
