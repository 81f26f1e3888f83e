import { directionOf, isRightToLeft, type FocusDirection } from '../../../ui/focus/focus_zone.ts'
import type { KeyName, KeyPress, KeyRow } from '../../../ui/focus/keys.ts'
import type { PlayerController } from '../application/player_controller.ts'
import type { ZapStep } from '../application/zapping.ts'
import type { HeldSeek, SeekDirection } from './held_seek.ts'

/** What keys act on. */
export interface PlayerKeyTarget {
  readonly player: PlayerController
  /** A panel stands in for the picture. */
  readonly isCovered: boolean
  /** With the focus on a button, arrows and OK belong to that. */
  readonly isPictureFocused: () => boolean
  /** None where time can't be moved. */
  readonly seek: HeldSeek | null
  /** What plays has no time to move through, but other channels beside it. */
  readonly isLive: boolean
  /** With two channels side by side. */
  readonly movePane: ((direction: FocusDirection) => void) | null
  /** All that can be done with the picture. */
  openOptions(): void
  openChannels(): void
  refuseSeek(): void
  /** These two do nothing where there are no channels. */
  zap(step: ZapStep): void
  typeDigit(digit: string): void
  /** Ends the typing of a number, or leads to the controls. */
  confirm(): void
  leave(): void
}

const onPicture = (page: PlayerKeyTarget) => page.isPictureFocused()
const isSeen = (page: PlayerKeyTarget) => !page.isCovered

const onLivePicture = (page: PlayerKeyTarget) => page.isLive && page.isPictureFocused()
const isLiveSeen = (page: PlayerKeyTarget) => page.isLive && !page.isCovered

const goBeside = (page: PlayerKeyTarget, { key }: KeyPress) =>
  directionOf(key) === 'start' ? page.openChannels() : page.refuseSeek()

const onPane = (page: PlayerKeyTarget) => page.movePane !== null && page.isPictureFocused()
const movePane = (page: PlayerKeyTarget, { key }: KeyPress) => page.movePane!(directionOf(key)!)

const control = (run: (player: PlayerController) => Promise<void>) => (page: PlayerKeyTarget) => {
  run(page.player).catch(reportError)
}
const togglePlayPause = control((player) => player.togglePlayPause())

function seekRows(
  key: KeyName,
  isMeant: (page: PlayerKeyTarget) => boolean,
  direction: () => SeekDirection,
): KeyRow<PlayerKeyTarget>[] {
  const when = (page: PlayerKeyTarget) => page.seek !== null && isMeant(page)
  return [
    { key, when, run: ({ seek }) => seek!.press(direction()) },
    { key, phase: 'repeat', when, run: ({ seek }) => seek!.repeat(direction()) },
    { key, phase: 'up', when, run: ({ seek }) => seek!.release(direction()) },
  ]
}

/** The first row that fits wins. */
export const playerKeys: readonly KeyRow<PlayerKeyTarget>[] = [
  // A dead channel holds nobody: these lead out of it, too.
  { key: 'channelUp', run: (page) => page.zap(-1) },
  { key: 'channelDown', run: (page) => page.zap(1) },
  { key: 'menu', when: isSeen, run: (page) => page.openOptions() },
  { key: 'up', when: onPane, run: movePane },
  { key: 'down', when: onPane, run: movePane },
  { key: 'left', when: onPane, run: movePane },
  { key: 'right', when: onPane, run: movePane },
  { key: 'up', when: onPicture, run: (page) => page.zap(-1) },
  { key: 'down', when: onPicture, run: (page) => page.zap(1) },
  // Time runs as one reads.
  ...seekRows('left', onPicture, () => (isRightToLeft() ? 1 : -1)),
  ...seekRows('right', onPicture, () => (isRightToLeft() ? -1 : 1)),
  ...seekRows('rewind', isSeen, () => -1),
  ...seekRows('fastForward', isSeen, () => 1),
  { key: 'left', when: onLivePicture, run: goBeside },
  { key: 'right', when: onLivePicture, run: goBeside },
  { key: 'rewind', when: isLiveSeen, run: (page) => page.refuseSeek() },
  { key: 'fastForward', when: isLiveSeen, run: (page) => page.refuseSeek() },
  { key: 'digit', when: isSeen, run: (page, { raw }) => page.typeDigit(raw) },
  { key: 'ok', when: onPicture, run: (page, { raw }) => (raw === ' ' ? togglePlayPause(page) : page.confirm()) },
  { key: 'playPause', when: isSeen, run: togglePlayPause },
  { key: 'play', when: isSeen, run: control((player) => player.resume()) },
  { key: 'pause', when: isSeen, run: control((player) => player.pause()) },
  { key: 'stop', when: isSeen, run: (page) => page.leave() },
]
