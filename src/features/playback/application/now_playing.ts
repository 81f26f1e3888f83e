import type { StreamFailureKind } from '../../../core/errors/failure_table.ts'
import { NewestRun } from '../../../core/state/newest_run.ts'
import { Emitter } from '../../../core/state/emitter.ts'
import { isSameContent, type PlaybackSource } from './playback_source.ts'
import { isOpen, nextState, type PlayerEvent } from './player_phases.ts'
import type { PlayerState } from './player_state.ts'

/**
 * What a player plays and how that goes. Each open, retry and stop starts a new run; what timers, answers and the engine
 * still bring from an older one is dropped.
 */
export class NowPlaying {
  readonly states = new Emitter<PlayerState>()
  readonly tracks = new Emitter<void>()
  readonly notices = new Emitter<StreamFailureKind>()
  readonly #noticed = new Set<StreamFailureKind>()

  /** The last one asked for; none once it is stopped. */
  source: PlaybackSource | null = null
  #state: PlayerState = { phase: 'initial' }

  readonly #runs = new NewestRun()
  isNewest = this.#runs.start()
  /** The engine plays the current source: what it tells is about that one. */
  isHeard = () => false

  get state() {
    return this.#state
  }

  /** The only way to another phase. False when the event means nothing in the present one. */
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

  /** Unless another run has begun by then. */
  later(delayMs: number, action: () => void) {
    const isNewest = this.isNewest
    setTimeout(() => isNewest() && action(), delayMs)
  }

  /** For what an engine tells. */
  heard<T>(handle: (value: T, source: PlaybackSource) => void) {
    return (value: T) => {
      if (this.source && this.isHeard()) handle(value, this.source)
    }
  }

  /** Once for each content. */
  notice(kind: StreamFailureKind) {
    if (!this.#noticed.has(kind)) this.notices.emit(kind)
    this.#noticed.add(kind)
  }

  close() {
    for (const stream of [this.states, this.tracks, this.notices]) stream.close()
  }
}
