import { useEffect } from 'react'
import { isNarrowPortrait, isTvLayout, isWideLayout, type LayoutScreen } from '../../../core/device/layout.ts'
import { latestOf } from '../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { GlassPanel } from '../../../ui/backdrop/glass_panel.tsx'
import { sectionAccents } from '../../../ui/backdrop/section_accents.ts'
import { SectionAmbientBackdrop } from '../../../ui/backdrop/section_ambient_backdrop.tsx'
import { SkeletonBlock, SkeletonRowList } from '../../../ui/controls/skeletons.tsx'
import { useBackHandler, usePage } from '../../../ui/navigation/page.ts'
import { useLayout } from '../../../ui/theme/screen.ts'
import { PlaylistExpiryStrip } from '../../playlists/shared/playlist_expiry_strip.tsx'
import { lacksGuide } from '../../epg/application/guide_programmes.ts'
import { effectivePlaylistId } from '../../library/application/playlist_state.ts'
import { channelPreview } from '../../playback/application/players.ts'
import { putLiftedBack } from '../application/channel_moves.ts'
import { categoryChannels } from '../../library/application/channel_lists.ts'
import { editMode, isEditing } from '../../library/application/edit_mode.ts'
import { CategoriesColumn } from './categories_column.tsx'
import { ChannelsPane } from './channels_pane.tsx'
import { EditStrip } from './edit_strip.tsx'
import { leaveEditing } from './leave_editing.ts'
import styles from './live_tv_screen.module.css'
import { visitLiveTv } from './live_tv_visit.ts'
import { MarkedBar } from './marked_bar.tsx'
import { PreviewPane, UprightPreviewSkeleton } from './preview_pane.tsx'
import { LiveErrorPanel } from '../shared/live_error_panel.tsx'
import { NoPlaylist } from './status_panels.tsx'
import { UprightToolbar } from './upright_toolbar.tsx'

/** The categories, the channels and the preview, side by side. */
export function LiveTvScreen() {
  const c = useContainer()
  const { tickersEnabled } = usePage()
  const isEdited = useWatch(isEditing)
  const isUpright = useLayout(isNarrowPortrait)
  // A picture that comes from the player plays here even before the lists are there, so it must also end without them.
  useEffect(() => (tickersEnabled ? () => c.read(channelPreview).release() : undefined), [c, tickersEnabled])
  useBackHandler(() => {
    const { isOn, lift } = c.read(editMode)
    if (lift) putLiftedBack(c)
    else if (isOn) leaveEditing(c)
    return isOn
  })
  return (
    <div className={styles.screen}>
      <SectionAmbientBackdrop accent={sectionAccents.live} frost="liveTv" />
      <div className={styles.body}>
        <PlaylistExpiryStrip below="liveTv.categories" />
        {isEdited && !isUpright && <EditStrip />}
        <div className={styles.rest}>
          <LiveTvBody />
        </div>
        {isEdited && <MarkedBar />}
      </div>
    </div>
  )
}

function LiveTvBody() {
  const playlist = useWatch(effectivePlaylistId, latestOf)
  const isUpright = useLayout(isNarrowPortrait)
  // The preview is higher with a guide. Waits until it is known whether there is one, since the buttons below must not
  // move.
  const isGuideKnown = useWatch(lacksGuide, (answer) => latestOf(answer).status !== 'loading')
  if (isUpright && !isGuideKnown) return <UprightSkeleton />
  if (playlist.status === 'loading') return <SkeletonRowList rowHeight={72} />
  if (playlist.status === 'error') return <LiveErrorPanel error={playlist.error} autofocus />
  return playlist.value === null ? <NoPlaylist /> : <LiveTvLayout playlistId={playlist.value} />
}

function UprightSkeleton() {
  // Watches the list of channels, so that it already loads while this skeleton is shown.
  useWatch(categoryChannels, ({ status }) => status)
  return (
    <div className={styles.panes} data-arrangement="upright">
      <SkeletonBlock height={44} />
      <GlassPanel section="list">
        <SkeletonRowList rowHeight={72} />
      </GlassPanel>
      <GlassPanel section="preview" radius={20}>
        <UprightPreviewSkeleton />
      </GlassPanel>
    </div>
  )
}

function LiveTvLayout({ playlistId }: { playlistId: number }) {
  const c = useContainer()
  const { tickersEnabled } = usePage()
  const arrangement = useLayout(arrangementOf)
  const movesFocus = arrangement !== 'upright'
  const isEdited = useWatch(isEditing)
  useEffect(
    () => (tickersEnabled ? visitLiveTv(c, { movesFocus }) : undefined),
    // `movesFocus` is left out: it changes when a phone is turned, which is no new visit.
    // oxlint-disable-next-line react-hooks/exhaustive-deps
    [c, tickersEnabled],
  )
  // All arrangements share one element, so that the list and the picture go on when a phone is turned.
  return (
    <div className={styles.panes} data-arrangement={arrangement} data-edited={isEdited || undefined}>
      {arrangement === 'upright' ? (
        <UprightToolbar />
      ) : (
        <GlassPanel section="sidebar">
          <CategoriesColumn />
        </GlassPanel>
      )}
      <GlassPanel section="list">
        <ChannelsPane playlistId={playlistId} />
      </GlassPanel>
      <GlassPanel section="preview" radius={20}>
        <PreviewPane playlistId={playlistId} />
      </GlassPanel>
    </div>
  )
}

/** How the panes are arranged. `wide` means that the preview has enough room beside a broad list. */
function arrangementOf(screen: LayoutScreen) {
  if (isNarrowPortrait(screen)) return 'upright'
  if (isTvLayout(screen)) return 'wide'
  if (!isWideLayout(screen)) return 'low'
  return (screen.width - 2 * 24 - 2 * 16) * 0.3 >= 350 ? 'wide' : 'narrow'
}
