import { useEffect, useState, useSyncExternalStore, type ReactNode } from 'react'
import { isNarrowPortrait, isTvLayout } from '../../../core/device/layout.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { classNames } from '../../../ui/controls/class_names.ts'
import { keyHandler } from '../../../ui/focus/keys.ts'
import { FocusParent, KeyRegion, useFocusRef } from '../../../ui/focus/react.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useBackHandler, useNavigator, usePage } from '../../../ui/navigation/page.ts'
import { DarkPalette } from '../../../ui/theme/dark_palette.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import type { PlayerRouteArgs } from '../../locations.ts'
import { isCasting } from '../../playback/application/casting.ts'
import { focusedPaneId, isSplit } from '../application/split_view.ts'
import { ChannelPanel } from './channel_panel.tsx'
import { useControlsVisibility } from './controls_visibility.ts'
import { isPictureCovered } from './pane_status.ts'
import { PicturePanel } from './picture_panel.tsx'
import { PlayerBottomBar, PlayerTopBar } from './player_controls.tsx'
import { playerKeys } from './player_keys.ts'
import { isFocusedPaneResting, PlayerPage } from './player_page.ts'
import { PlayerPictures } from './player_pictures.tsx'
import styles from './player_screen.module.css'
import { useSoundNotice } from './sound_notice.ts'
import { UpNext } from './up_next.tsx'
import { wayBack, wayBackTexts } from './way_back.ts'

/** The player's page: the picture as large as possible, and over it the controls, the channels or a failure. */
export function PlayerScreen({ args }: { args: PlayerRouteArgs }) {
  const c = useContainer()
  const navigator = useNavigator()
  const { entry, isCurrent } = usePage()
  const [page] = useState(() => new PlayerPage(c, navigator, entry, args))
  useEffect(() => page.start(), [page])
  useBackHandler(() => {
    page.goBack()
    return true
  })
  useSoundNotice()

  const language = useLanguage()
  const isUpright = useLayout(isNarrowPortrait)
  const isTelevision = useLayout(isTvLayout)
  const paneId = useWatch(focusedPaneId)
  const hasTwo = useWatch(isSplit)
  const isCovered = useWatch(isPictureCovered)
  const isElsewhere = useWatch(isCasting)
  const isResting = useWatch(isFocusedPaneResting)
  const { wanted } = useSyncExternalStore(page.listen, () => page.state)
  const showsChannels = wanted !== null
  useControlsVisibility(page.controls, { isHeld: !isCurrent || isResting, hasKeys: isCurrent && !showsChannels })
  const showsControls = useWatch(page.shownControls) !== 'nothing'
  const session = page.split.sessionOf(paneId)
  const picture = page.pictures[paneId]!
  const playing = useSyncExternalStore(session.listen, () => session.state)

  useEffect(() => {
    if (!isCovered && !showsChannels) picture.requestFocus()
  }, [picture, isCovered, showsChannels])
  useEffect(() => {
    // Hidden buttons don't keep the focus: it goes back to the picture.
    if (showsControls || isCovered || isUpright || showsChannels) return
    if (!page.nextNode.parent?.hasFocus) picture.requestFocus()
  }, [page, picture, showsControls, isCovered, isUpright, showsChannels])

  const backLabel = wayBackTexts(language)[wayBack(page.kind, playing.source).label]
  // React builds the panel anew when the list of channels closes, since `key` changes. The focus then goes to the
  // button that the user pressed last.
  const panel = isCovered && (
    <PicturePanel key={String(showsChannels)} page={page} source={playing.source} backLabel={backLabel} />
  )
  const topBar = (
    <PlayerTopBar playing={playing} isOverPicture={!isUpright} backLabel={backLabel} onBack={() => page.leave()} />
  )
  const bottomBar = <PlayerBottomBar playing={playing} page={page} />
  // Without a Back key, only the top bar leads away from a panel that covers the picture.
  const showsTopAlone = isCovered && !isElsewhere && !isTelevision
  return (
    <KeyRegion onKey={keyHandler(playerKeys, page)}>
      <div
        className={styles.page}
        data-upright={isUpright || undefined}
        data-covered={isCovered || undefined}
        data-split={hasTwo || undefined}
      >
        <div className={styles.stage}>
          <DarkPalette>
            <PlayerPictures page={page} />
            {!isUpright && panel}
            {/* The controls are left out rather than hidden, since arrow keys would still reach hidden ones. */}
            {!isUpright && !hasTwo && (!isCovered || showsTopAlone) && (
              <ControlsOverPicture page={page} topBar={topBar} bottomBar={!showsTopAlone && bottomBar} />
            )}
            {playing.source?.kind === 'episode' && <UpNext source={playing.source} playNode={page.nextNode} />}
          </DarkPalette>
        </div>
        {isUpright && (
          <div className={styles.below}>
            {topBar}
            {panel || (!hasTwo && bottomBar)}
          </div>
        )}
        {showsChannels && (
          <ChannelPanel
            isSecond={wanted === 'beside'}
            playingId={playing.channel?.id ?? null}
            onPick={(channel) => (wanted === 'beside' ? page.split.add(channel) : session.switchTo(channel))}
            onClose={() => page.closeChannels()}
          />
        )}
      </div>
    </KeyRegion>
  )
}

/** The bars with the controls. A top bar without a bottom bar never hides. */
function ControlsOverPicture({
  page,
  topBar,
  bottomBar,
}: {
  page: PlayerPage
  topBar: ReactNode
  bottomBar: ReactNode
}) {
  const ref = useFocusRef<HTMLDivElement>(page.controls.node)
  const shown = useWatch(page.shownControls)
  return (
    <div
      ref={ref}
      className={styles.controls}
      data-shown={bottomBar ? shown : 'all'}
      onPointerDown={() => page.wakeControls()}
    >
      <FocusParent node={page.controls.node}>
        <div className={classNames(styles.bar, styles.top)}>{topBar}</div>
        {bottomBar && <div className={classNames(styles.bar, styles.bottom)}>{bottomBar}</div>}
      </FocusParent>
    </div>
  )
}
