import { NewestRun } from '../../../core/state/newest_run.ts'
import { Emitter } from '../../../core/state/emitter.ts'
import type { AspectMode, ErrorKind } from '../player_engine.ts'
import { isSameContent, type PlaybackSource } from './playback_source.ts'
import { currentAspect, type PlayerState } from './player_state.ts'

/**
 * What a player plays and how that goes. Each open, retry and stop starts a new run; what timers, answers and the engine
 * still bring from an older one is dropped.
 */
export class NowPlaying {
  readonly states = new Emitter<PlayerState>()
  readonly tracks = new Emitter<void>()
  readonly notices = new Emitter<ErrorKind>()
  readonly #noticed = new Set<ErrorKind>()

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

  get aspect(): AspectMode {
    return currentAspect(this.#state) ?? 'fit'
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

  setSource(source: PlaybackSource) {
    if (!this.source || !isSameContent(this.source, source)) this.#noticed.clear()
    this.source = source
  }

  publish(state: PlayerState) {
    this.#state = state
    this.states.emit(state)
  }

  /** Once for each content. */
  notice(kind: ErrorKind) {
    if (!this.#noticed.has(kind)) this.notices.emit(kind)
    this.#noticed.add(kind)
  }

  close() {
    for (const stream of [this.states, this.tracks, this.notices]) stream.close()
  }
}
