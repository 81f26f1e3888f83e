import type { StreamFailure } from '../../../core/errors/stream_failure.ts'
import type { AspectMode } from '../player_engine.ts'
import {
  noError,
  type AtPosition,
  type PlayerIdleState,
  type PlayerMissingState,
  type PlayerOpeningState,
  type PlayerRetryingState,
  type PlayerState,
  type PlayerUnavailableState,
  type WithPicture,
} from './player_state.ts'

/** What can happen to a player. `docs/player_phases.md` draws the phases, and names who tells each event. */
export type PlayerEvent =
  // The user wants something, which counts in every phase.
  | { readonly what: 'opened'; readonly picture: WithPicture }
  | { readonly what: 'tookOver' | 'stoodBy'; readonly picture: AtPosition }
  | { readonly what: 'stopped' }
  | { readonly what: 'aspectChosen'; readonly aspect: AspectMode }
  // The engine tells how it plays.
  | { readonly what: 'began'; readonly times: Pick<AtPosition, 'positionMs' | 'durationMs'> }
  | { readonly what: 'paused' | 'resumed' | 'ended' }
  | { readonly what: 'moved'; readonly positionMs: number }
  | { readonly what: 'measured'; readonly durationMs: number }
  // Something is wrong, or is tried again.
  | { readonly what: 'stalled' | 'retried' }
  | { readonly what: 'lost'; readonly nextTry: Pick<PlayerRetryingState, 'attempt' | 'dueAt' | 'error' | 'slow'> }
  | { readonly what: 'failed'; readonly error: StreamFailure }
  | { readonly what: 'notFound'; readonly content: Pick<PlayerMissingState, 'contentId' | 'reason'> }
  | { readonly what: 'notPlayable'; readonly reason: Pick<PlayerUnavailableState, 'message' | 'kind'> }
  | { readonly what: 'networkProbed'; readonly reachability: StreamFailure['reachability'] }

/** The state after an event. An event that means nothing in the present phase leaves the state as it is. */
export function nextState(state: PlayerState, event: PlayerEvent): PlayerState {
  switch (event.what) {
    case 'opened':
      return { phase: 'opening', ...event.picture, slowRetry: false, lastError: noError }
    case 'tookOver':
      return { phase: 'playing', ...event.picture }
    case 'stoodBy':
      return { phase: 'paused', ...event.picture }
    case 'stopped':
      return idle
    case 'aspectChosen':
      return 'aspect' in state ? { ...state, aspect: event.aspect } : state

    case 'began':
      return state.phase === 'opening' ? { phase: 'playing', ...pictureOf(state), ...event.times } : state
    case 'paused':
      return state.phase === 'playing' || state.phase === 'stalled' ? { ...state, phase: 'paused' } : state
    case 'resumed':
      return state.phase === 'paused' ? { ...state, phase: 'playing' } : state
    case 'ended':
      return isOpen(state) ? { phase: 'ended', ...pictureOf(state) } : state
    case 'moved': {
      const { positionMs } = event
      if (state.phase === 'stalled') return { ...state, phase: 'playing', positionMs }
      const isNews = 'positionMs' in state && seconds(positionMs) !== seconds(state.positionMs)
      return isNews ? { ...state, positionMs } : state
    }
    case 'measured': {
      const isNews = 'durationMs' in state && state.durationMs !== event.durationMs
      return isNews ? { ...state, durationMs: event.durationMs } : state
    }

    case 'stalled':
      return state.phase === 'playing' ? { ...state, phase: 'stalled' } : state
    case 'lost':
      // A paused source stays paused, and is opened again when the user ends the pause.
      return isOpen(state) && state.phase !== 'paused'
        ? { phase: 'retrying', ...pictureOf(state), ...event.nextTry }
        : state
    case 'retried': {
      if (state.phase !== 'retrying') return state
      const { slow, error } = state
      return { phase: 'opening', ...pictureOf(state), slowRetry: slow, lastError: slow ? error : noError }
    }
    case 'failed':
      // The look-up of the content may have failed, while the player was idle.
      return isOpen(state) || state.phase === 'idle'
        ? { phase: 'failed', contentId: 'contentId' in state ? state.contentId : 0, error: event.error }
        : state
    case 'notFound':
      // The content may be missing before anything opens.
      return isOpen(state) || state.phase === 'idle' ? { phase: 'missing', ...event.content } : state
    case 'notPlayable':
      return isOpen(state) ? { phase: 'unavailable', contentId: state.contentId, ...event.reason } : state
    case 'networkProbed': {
      const { reachability } = event
      if ('error' in state) return { ...state, error: { ...state.error, reachability } }
      return state.phase === 'opening' ? { ...state, lastError: { ...state.lastError, reachability } } : state
    }
  }
}

/** Whether the source plays, is paused, or is about to play. */
export const isOpen = (state: PlayerState): state is PlayerOpeningState | Extract<PlayerState, AtPosition> =>
  state.phase === 'opening' || 'positionMs' in state

const idle: PlayerIdleState = { phase: 'idle' }

const pictureOf = ({ contentId, aspect }: WithPicture): WithPicture => ({ contentId, aspect })

const seconds = (ms: number) => Math.floor(ms / 1000)
