import { useSyncExternalStore } from 'react'
import { useWatch } from '../../../core/state/react.tsx'
import { ChannelNumberCard } from '../../playback/shared/channel_number_card.tsx'
import { isCasting } from '../../playback/application/casting.ts'
import { isSplit } from '../application/split_view.ts'
import { AspectNotice } from './aspect_notice.tsx'
import { Darkness, OutputLevelCard } from './output_levels.tsx'
import type { PlayerPage } from './player_page.ts'
import styles from './player_screen.module.css'
import { SeekPreviewCard } from './seek_preview_card.tsx'
import { SplitPanes } from './split_panes.tsx'
import { StatusNotice } from './status_notice.tsx'
import { TouchPicture } from './touch_picture.tsx'
import { ZapCards } from './zap_card.tsx'

/** One picture or two, with the cards that appear over them for a moment. */
export function PlayerPictures({ page }: { page: PlayerPage }) {
  const { aspect } = useSyncExternalStore(page.listen, () => page.state)
  // While a receiver plays, the player here is paused. Its notice "Paused" would confuse the user, so it is left out.
  const isElsewhere = useWatch(isCasting)
  return (
    <>
      {useWatch(isSplit) ? (
        <SplitPanes page={page} />
      ) : (
        <>
          <TouchPicture page={page} />
          {!isElsewhere && <StatusNotice paneId={0} />}
        </>
      )}
      <OutputLevelCard />
      <Darkness />
      <div className={styles.card}>
        <ZapCards session={page.split.main} />
      </div>
      <ChannelNumberCard entry={page.number} />
      <SeekPreviewCard seek={page.heldSeek} />
      {aspect && <AspectNotice key={aspect.number} mode={aspect.mode} onOver={() => page.hideAspect()} />}
    </>
  )
}
