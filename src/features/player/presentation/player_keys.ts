import { focusTree } from '../../../ui/focus/focus_tree.ts'
import { directionOf, isRightToLeft } from '../../../ui/focus/focus_zone.ts'
import type { KeyName, KeyPress, KeyRow } from '../../../ui/focus/keys.ts'
import { isCasting } from '../../playback/application/casting.ts'
import type { PlayerController } from '../../playback/application/player_controller.ts'
import { isSplit } from '../application/split_view.ts'
import type { SeekDirection } from './held_seek.ts'
import { isPictureCovered } from './pane_status.ts'
import type { PlayerPage } from './player_page.ts'
import { movePane } from './split_keys.ts'

const onPicture = (page: PlayerPage) => page.isPictureFocused()
const isSeen = ({ c }: PlayerPage) => !c.read(isPictureCovered)
/** Whether the focus is on a picture or its buttons, and not on a list or card over the picture. */
const isBare = (page: PlayerPage) => isSeen(page) && page.state.wanted === null && !page.nextNode.parent?.hasFocus

const onLivePicture = (page: PlayerPage) => page.isLive && page.isPictureFocused()
const isLiveSeen = (page: PlayerPage) => page.isLive && isSeen(page)

/**
 * Up and Down lead to the other buttons of the panel that replaces a missing picture. Where there is no button, they
 * change the channel, as they do on a picture.
 */
const zapFromPanel = (page: PlayerPage, press: KeyPress) => {
  if (!focusTree.moveByArrow(press)) page.zap(press.key === 'up' ? -1 : 1)
}
const onLivePanel = (page: PlayerPage) => page.isLive && !isSeen(page) && !page.c.read(isCasting)

const goBeside = (page: PlayerPage, { key }: KeyPress) =>
  directionOf(key) === 'start' ? page.openChannels() : page.refuseSeek()

const onPane = (page: PlayerPage) => page.c.read(isSplit) && page.isPictureFocused()
const goAcross = (page: PlayerPage, { key }: KeyPress) => movePane(page, directionOf(key)!)

const control = (run: (player: PlayerController) => Promise<void>) => (page: PlayerPage) => {
  run(page.player).catch(reportError)
}
export const togglePlayPause = control((player) => player.togglePlayPause())

function seekRows(
  key: KeyName,
  isMeant: (page: PlayerPage) => boolean,
  direction: () => SeekDirection,
): KeyRow<PlayerPage>[] {
  const when = (page: PlayerPage) => page.seek !== null && isMeant(page)
  return [
    { key, when, run: ({ seek }) => seek!.press(direction()) },
    { key, phase: 'repeat', when, run: ({ seek }) => seek!.repeat(direction()) },
    { key, phase: 'up', when, run: ({ seek }) => seek!.release(direction()) },
  ]
}

/** The first row that fits wins. */
export const playerKeys: readonly KeyRow<PlayerPage>[] = [
  // The channel keys also work without a picture, to get away from a channel that doesn't play.
  { key: 'channelUp', run: (page) => page.zap(-1) },
  { key: 'channelDown', run: (page) => page.zap(1) },
  { key: 'menu', when: isSeen, run: (page) => page.openOptions() },
  { key: 'ok', phase: 'held', when: isBare, run: (page) => page.openOptions() },
  { key: 'up', when: onPane, run: goAcross },
  { key: 'down', when: onPane, run: goAcross },
  { key: 'left', when: onPane, run: goAcross },
  { key: 'right', when: onPane, run: goAcross },
  { key: 'up', when: onPicture, run: (page) => page.zap(-1) },
  { key: 'down', when: onPicture, run: (page) => page.zap(1) },
  { key: 'up', when: onLivePanel, run: zapFromPanel },
  { key: 'down', when: onLivePanel, run: zapFromPanel },
  // Arrows seek in the direction of reading: in Arabic, Left goes forward.
  ...seekRows('left', onPicture, () => (isRightToLeft() ? 1 : -1)),
  ...seekRows('right', onPicture, () => (isRightToLeft() ? -1 : 1)),
  ...seekRows('rewind', isSeen, () => -1),
  ...seekRows('fastForward', isSeen, () => 1),
  { key: 'left', when: onLivePicture, run: goBeside },
  { key: 'right', when: onLivePicture, run: goBeside },
  { key: 'rewind', when: isLiveSeen, run: (page) => page.refuseSeek() },
  { key: 'fastForward', when: isLiveSeen, run: (page) => page.refuseSeek() },
  { key: 'digit', when: isSeen, run: (page, { raw }) => page.typeDigit(raw) },
  { key: 'playPause', when: isSeen, run: togglePlayPause },
  { key: 'play', when: isSeen, run: control((player) => player.resume()) },
  { key: 'pause', when: isSeen, run: control((player) => player.pause()) },
  { key: 'stop', when: isSeen, run: (page) => page.leave() },
]
