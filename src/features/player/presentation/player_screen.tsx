import { useEffect, useState, useSyncExternalStore } from 'react'
import { isNarrowPortrait, isTvLayout } from '../../../core/device/layout.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { classNames } from '../../../ui/controls/class_names.ts'
import { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { keyHandler } from '../../../ui/focus/keys.ts'
import { KeyRegion } from '../../../ui/focus/react.tsx'
import { appLanguage, useLanguage } from '../../../ui/language.ts'
import { useBackHandler, useNavigator, usePage } from '../../../ui/navigation/page.ts'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import { DarkPalette } from '../../../ui/theme/dark_palette.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import type { PlayerRouteArgs } from '../../locations.ts'
import { browseCategoryOf } from '../application/browsed_channels.ts'
import { isCasting } from '../../playback/application/casting.ts'
import { contentKind } from '../../playback/application/content_lookup.ts'
import { sourceTraits } from '../../playback/application/playback_source.ts'
import { paneController, paneState, paneTimes } from '../../playback/application/players.ts'
import { focusedPaneId, SplitView, splitView } from '../application/split_view.ts'
import { offerChannelToDefaultPlayer } from '../../playback/shared/external_player.tsx'
import { ChannelNumberCard } from '../../playback/shared/channel_number_card.tsx'
import { ChannelNumberEntry } from '../../playback/shared/channel_number_entry.ts'
import { useAspectCycle } from './aspect_notice.tsx'
import { castTexts } from './cast_texts.ts'
import { CastingPanel } from './casting_panel.tsx'
import { ChannelPanel } from './channel_panel.tsx'
import { useControlsVisibility } from './controls_visibility.ts'
import { HeldSeek } from './held_seek.ts'
import { Darkness, OutputLevelCard } from './output_levels.tsx'
import { openPaneOptions } from './pane_options.tsx'
import { usePaneStatus } from './pane_status.ts'
import { PlayerBottomBar, PlayerTopBar } from './player_controls.tsx'
import { playerKeys } from './player_keys.ts'
import type { PlayerPage } from './player_page.ts'
import { leaveFullScreen } from './full_screen.tsx'
import styles from './player_screen.module.css'
import { refuseSeek } from './refuse_seek.ts'
import { SeekPreviewCard } from './seek_preview_card.tsx'
import { useSoundNotice } from './sound_notice.ts'
import { movePane } from './split_keys.ts'
import { SplitPanes } from './split_panes.tsx'
import { StatusNotice } from './status_notice.tsx'
import { PlayerStatusPanel } from './status_panel.tsx'
import { useStatusActions } from './status_actions.ts'
import { TouchPicture } from './touch_picture.tsx'
import { UpNext } from './up_next.tsx'
import { wayBack, wayBackTexts } from './way_back.ts'
import { ZapCards } from './zap_card.tsx'

/** The picture, as large as it can be, and over it what is asked for: controls, the next channel, a word when it fails. */
export function PlayerScreen({ args }: { args: PlayerRouteArgs }) {
  const c = useContainer()
  const navigator = useNavigator()
  const { entry, isCurrent } = usePage()
  const language = useLanguage()
  const isUpright = useLayout(isNarrowPortrait)
  const isTelevision = useLayout(isTvLayout)
  const kind = contentKind(args)

  const [split] = useState(
    () =>
      new SplitView(c, args, {
        setLocation: (location) => navigator.setLocation(entry, location),
        leave: () => goBack(),
        goHome: () => navigator.go('/home'),
        playsElsewhere: (source) => offerChannelToDefaultPlayer(c, navigator, source),
        tellRefused: () => void showAppSnackBar(c, castTexts(c.read(appLanguage)).refused),
      }),
  )
  useEffect(() => split.start(), [split])
  const paneId = useWatch(focusedPaneId)
  const isSplit = useWatch(splitView, ({ paneIds }) => paneIds.length > 1)
  const { session } = split
  const playing = useSyncExternalStore(session.listen, () => session.state)
  const [pictures] = useState(() => ['player-root', 'player-second'].map((label) => new FocusNode(label)))
  const picture = pictures[paneId]!
  const [playNode] = useState(() => new FocusNode('player-play-pause'))
  const [nextNode] = useState(() => new FocusNode('player-next'))
  const [number] = useState(() => new ChannelNumberEntry((typed) => split.session.goToNumber(typed)))

  const [seek] = useState(() => new HeldSeek(() => ({ ...c.read(paneTimes(0)), player: c.read(paneController(0)) })))
  useEffect(() => seek.drop, [seek])
  const { cycleAspect, aspectNotice } = useAspectCycle()

  useSoundNotice()
  useEffect(() => leaveFullScreen, [])

  const player = useWatch(paneController(paneId))
  const back = wayBack(kind, playing.source)
  const backLabel = wayBackTexts(language)[back.label]
  const trouble = usePaneStatus(paneId, playing.source, { kind, backLabel })
  const isElsewhere = useWatch(isCasting)
  // Without a picture, they are all there is to see.
  const isResting = useWatch(paneState(paneId), () => player.isStandingBy)
  // Each pane tells its own.
  const status = isSplit ? null : trouble

  /** What the channel is for that is looked for. */
  const [wanted, setWanted] = useState<'instead' | 'beside' | null>(null)
  const showsChannels = wanted !== null
  const controls = useControlsVisibility({ isHeld: !isCurrent || isResting, hasKeys: isCurrent && !showsChannels })
  const isCovered = isElsewhere || status !== null
  const showsControls = controls.isShown && !isCovered && !isUpright && !isSplit
  const showsButtons = isSplit ? controls.isShown : showsControls
  // A finger has no other way out of a panel over the picture.
  const showsTopAlone = status !== null && !isElsewhere && !isTelevision
  const findChannel = (place: 'instead' | 'beside') => () => {
    browseCategoryOf(c, split.session.state.channel)
    controls.hide()
    setWanted(place)
  }

  function goBack() {
    if (navigator.canPop) navigator.pop()
    else navigator.go(back.location)
  }
  const leave = () => {
    if (split.isOn) return split.close(c.read(focusedPaneId))
    if (kind === 'live' && navigator.locationBelow(entry) === '/live') split.main.returnToPreview()
    goBack()
  }
  useBackHandler(() => {
    if (showsControls && !isResting) controls.hide()
    else leave()
    return true
  })
  useEffect(() => {
    if (!isCovered && !showsChannels) picture.requestFocus()
  }, [picture, isCovered, showsChannels])
  useEffect(() => {
    // Buttons that nobody sees have no focus.
    if (showsButtons || isCovered || isUpright || showsChannels) return
    if (!nextNode.parent?.hasFocus) picture.requestFocus()
  }, [picture, nextNode, showsButtons, isCovered, isUpright, showsChannels])

  const page: PlayerPage = {
    c,
    player,
    isCovered,
    isPictureFocused: () => picture.hasFocus,
    seek: playing.source && sourceTraits(playing.source).finite ? seek : null,
    isLive: kind === 'live',
    movePane: isSplit ? (direction) => movePane(page, split, direction, picture) : null,
    openOptions: () => void openPaneOptions(page, navigator, split).catch(reportError),
    openChannels: findChannel('instead'),
    addChannel: findChannel('beside'),
    cycleAspect,
    toggleControls: showsButtons ? controls.hide : controls.wake,
    wakeControls: controls.wake,
    refuseSeek: () => refuseSeek(c, picture.element!),
    zap(step) {
      number.clear()
      if (kind === 'live') split.session.zap(step).catch(reportError)
    },
    typeDigit: (digit) => kind === 'live' && number.type(digit),
    confirm() {
      if (number.isTyping) number.commit()
      else if (!isSplit) playNode.requestFocus()
      else if (trouble) session.retry().catch(reportError)
      else page.openOptions()
    },
    leave,
  }
  const act = useStatusActions(session, page)
  const panel = isElsewhere ? (
    <CastingPanel backLabel={backLabel} onBack={leave} />
  ) : (
    status && <PlayerStatusPanel content={status} onAction={(id) => act(id, status)} />
  )
  const bars = {
    top: <PlayerTopBar playing={playing} isOverPicture={!isUpright} backLabel={backLabel} onBack={leave} />,
    bottom: <PlayerBottomBar playing={playing} page={page} playNode={playNode} />,
  }
  return (
    <KeyRegion onKey={keyHandler(playerKeys, page)}>
      <div
        className={styles.page}
        data-upright={isUpright || undefined}
        data-covered={isCovered || undefined}
        data-split={isSplit || undefined}
      >
        <div className={styles.stage}>
          <DarkPalette>
            {isSplit ? (
              <SplitPanes split={split} nodes={pictures} page={page} showsButtons={showsButtons} />
            ) : (
              <>
                <TouchPicture node={picture} page={page} />
                <StatusNotice paneId={0} />
              </>
            )}
            <OutputLevelCard />
            <Darkness />
            <div className={styles.card}>
              <ZapCards session={split.main} />
            </div>
            <ChannelNumberCard entry={number} label="CHANNEL" />
            <SeekPreviewCard seek={seek} />
            {aspectNotice}
            {!isUpright && panel}
            {/* Out of sight, arrows would still lead there. */}
            {!isUpright && !isSplit && (!isCovered || showsTopAlone) && (
              <div
                className={styles.controls}
                data-shown={showsControls || showsTopAlone || undefined}
                onPointerDown={controls.wake}
              >
                <div className={classNames(styles.bar, styles.top)}>{bars.top}</div>
                {!showsTopAlone && <div className={classNames(styles.bar, styles.bottom)}>{bars.bottom}</div>}
              </div>
            )}
            {playing.source?.kind === 'episode' && <UpNext source={playing.source} playNode={nextNode} />}
          </DarkPalette>
        </div>
        {isUpright && (
          <div className={styles.below}>
            {bars.top}
            {panel ?? (!isSplit && bars.bottom)}
          </div>
        )}
        {showsChannels && (
          <ChannelPanel
            isSecond={wanted === 'beside'}
            playingId={playing.channel?.id ?? null}
            onPick={(channel) => (wanted === 'beside' ? split.add(channel) : session.switchTo(channel))}
            onClose={() => setWanted(null)}
          />
        )}
      </div>
    </KeyRegion>
  )
}
