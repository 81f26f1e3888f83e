import { streamFailure, type StreamFailure } from '../../../core/errors/stream_failure.ts'
import type { AspectMode } from '../player_engine.ts'

/** What the player does. A new value is published for every change. */
export type PlayerState =
  | PlayerInitialState
  | PlayerOpeningState
  | PlayerPlayingState
  | PlayerPausedState
  | PlayerStalledState
  | PlayerRetryingState
  | PlayerFailedState
  | PlayerMissingState
  | PlayerUnavailableState
  | PlayerEndedState
  | PlayerIdleState

/** Nothing has been opened yet. */
export interface PlayerInitialState {
  readonly phase: 'initial'
}

interface OfContent {
  /** Row id of the channel, film, episode or recording; 0 when there is none. */
  readonly contentId: number
}
export interface WithPicture extends OfContent {
  readonly aspect: AspectMode
}

export interface PlayerOpeningState extends WithPicture {
  readonly phase: 'opening'
  /** True if the user is shown the reason of the failure while the player goes on trying. */
  readonly slowRetry: boolean
  /** The failure of the last try. */
  readonly lastError: StreamFailure
}

export interface AtPosition extends WithPicture {
  readonly positionMs: number
  readonly durationMs: number | null
}
export interface PlayerPlayingState extends AtPosition {
  readonly phase: 'playing'
}
export interface PlayerPausedState extends AtPosition {
  readonly phase: 'paused'
}
/** The source should play, but nothing has moved for some seconds. */
export interface PlayerStalledState extends AtPosition {
  readonly phase: 'stalled'
}

/** The stream has failed, and is opened again at `dueAt`. */
export interface PlayerRetryingState extends WithPicture {
  readonly phase: 'retrying'
  readonly attempt: number
  readonly dueAt: Date
  readonly error: StreamFailure
  /** True if the user is shown the failure while the player waits for the next try. */
  readonly slow: boolean
}

export interface PlayerFailedState extends OfContent {
  readonly phase: 'failed'
  readonly error: StreamFailure
}

/** The channel, film, episode or recording is gone: its row was deleted, or the provider no longer sends it. */
export interface PlayerMissingState extends OfContent {
  readonly phase: 'missing'
  readonly reason: 'missingRow' | 'providerGone'
}

/** There is no address that could be played. */
export interface PlayerUnavailableState extends OfContent {
  readonly phase: 'unavailable'
  readonly message: string
  readonly kind: 'missingXtreamStreamId' | 'other'
}

export interface PlayerEndedState extends WithPicture {
  readonly phase: 'ended'
}

/** The player was stopped, and has no source. */
export interface PlayerIdleState {
  readonly phase: 'idle'
}

export const noError = streamFailure('unknown', '')

/** Why there is no picture, and won't be one soon. Null while a quick try may still bring it. */
export function lastingFailure(state: PlayerState): StreamFailure | null {
  switch (state.phase) {
    case 'failed':
      return state.error
    case 'retrying':
      return state.slow ? state.error : null
    case 'opening':
      return state.slowRetry ? state.lastError : null
    default:
      return null
  }
}
