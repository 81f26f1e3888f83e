import type { Container } from '../../../core/state/container.ts'
import type { FocusDirection } from '../../../ui/focus/focus_zone.ts'
import type { PlayerController } from '../../playback/application/player_controller.ts'
import type { ZapStep } from '../application/zapping.ts'
import type { HeldSeek } from './held_seek.ts'

/** What the player's keys, fingers, buttons and menus act on. */
export interface PlayerPage {
  readonly c: Container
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
  /** Beside the one that plays. */
  addChannel(): void
  cycleAspect(): void
  toggleControls(): void
  wakeControls(): void
  refuseSeek(): void
  /** These two do nothing where there are no channels. */
  zap(step: ZapStep): void
  typeDigit(digit: string): void
  /** Ends the typing of a number, or leads to the controls. */
  confirm(): void
  leave(): void
}
