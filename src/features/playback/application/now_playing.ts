import type { StreamFailureKind } from '../../../core/errors/failure_table.ts'
import { NewestRun } from '../../../core/state/newest_run.ts'
import { Emitter } from '../../../core/state/emitter.ts'
import { isSameContent, type PlaybackSource } from './playback_source.ts'
import { isOpen, nextState, type PlayerEvent } from './player_phases.ts'
import type { PlayerState } from './player_state.ts'

/**
 * The source and the state of a player. Each opening, retry and stop starts a new run. Timers, answers and engine
 * events that belong to an older run are ignored.
 */
export class NowPlaying {
  readonly states = new Emitter<PlayerState>()
  readonly tracks = new Emitter<void>()
  readonly notices = new Emitter<StreamFailureKind>()
  readonly #noticed = new Set<StreamFailureKind>()

  /** The source that was asked for last. Null once the player is stopped. */
  source: PlaybackSource | null = null
  #state: PlayerState = { phase: 'initial' }

  readonly #runs = new NewestRun()
  isNewest = this.#runs.start()
  /** Whether the engine already has the current source. Until then, its events are about the previous one. */
  isHeard = () => false

  get state() {
    return this.#state
  }

  /** Changes the player's state, which nothing else does. False if the event means nothing in the present phase. */
  happened(event: PlayerEvent): boolean {
    const state = nextState(this.#state, event)
    if (state === this.#state) return false
    if (state.phase !== this.#state.phase && !isOpen(state)) this.startRun()
    this.#state = state
    this.states.emit(state)
    return true
  }

  start(source: PlaybackSource) {
    if (!this.source || !isSameContent(this.source, source)) this.#noticed.clear()
    this.source = source
    return this.startRun()
  }

  startRun() {
    this.isNewest = this.#runs.start()
    return this.isNewest
  }

  /** Runs the action after this time, unless another run has begun by then. */
  later(delayMs: number, action: () => void) {
    const isNewest = this.isNewest
    setTimeout(() => isNewest() && action(), delayMs)
  }

  /** Wraps a listener for an engine's event, so that it only hears what is about the current source. */
  heard<T>(handle: (value: T, source: PlaybackSource) => void) {
    return (value: T) => {
      if (this.source && this.isHeard()) handle(value, this.source)
    }
  }

  /**
   * Reports a problem that doesn't stop the picture, such as missing sound. Each kind is reported once for each source.
   */
  notice(kind: StreamFailureKind) {
    if (!this.#noticed.has(kind)) this.notices.emit(kind)
    this.#noticed.add(kind)
  }

  close() {
    for (const stream of [this.states, this.tracks, this.notices]) stream.close()
  }
}
