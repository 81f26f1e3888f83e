import type { AspectMode, PlayerEngine } from '../player_engine.ts'
import type { NowPlaying } from './now_playing.ts'
import type { PlaybackPlace } from './playback_place.ts'
import type { PlaybackRecovery } from './playback_recovery.ts'
import { contentId, type PlaybackSource } from './playback_source.ts'
import type { PlayerTracks } from './track_preferences.ts'

/** Makes the player's state of what its engine tells. */
export class PlaybackEvents {
  readonly #now: NowPlaying
  readonly #place: PlaybackPlace
  readonly #recovery: PlaybackRecovery
  readonly #tracks: PlayerTracks

  constructor(now: NowPlaying, place: PlaybackPlace, recovery: PlaybackRecovery, tracks: PlayerTracks) {
    this.#now = now
    this.#place = place
    this.#recovery = recovery
    this.#tracks = tracks
  }

  /** Begins to listen to an engine; gives the ways to stop. */
  connect(engine: PlayerEngine) {
    const heard =
      <T>(handle: (source: PlaybackSource, value: T) => void) =>
      (value: T) => {
        if (this.#now.source && this.#now.isHeard()) handle(this.#now.source, value)
      }
    return [
      engine.errors.listen(heard((source, error) => this.#recovery.onError(source, error))),
      engine.positionChanges.listen(heard((_, positionMs) => this.notePosition(this.#place.startMs + positionMs))),
      engine.durationChanges.listen(heard((source, durationMs) => this.#onDuration(source, engine, durationMs))),
      engine.playingChanges.listen(heard((source, isPlaying) => this.#onPlaying(source, engine, isPlaying))),
      engine.completions.listen(heard((source) => this.#recovery.onCompletion(source, engine))),
      engine.trackChanges.listen(
        heard((_, tracks) => {
          this.#tracks.apply(engine, tracks)
          this.#now.tracks.emit()
        }),
      ),
      engine.stats.listen(heard((_, stats) => this.#place.noteStats(stats))),
    ]
  }

  #onPlaying(source: PlaybackSource, engine: PlayerEngine, isPlaying: boolean) {
    const { state } = this.#now
    if (!isPlaying) {
      // The browser and the keyboard have buttons for it too.
      if (engine.paused && (state.phase === 'playing' || state.phase === 'stalled')) this.notePause()
      return
    }
    this.#place.progress.isEndSuspected = false
    if (state.phase === 'paused' && !engine.paused) this.noteResume()
    if (state.phase === 'opening') this.noteStart(source, engine, state.aspect)
  }

  noteStart(source: PlaybackSource, engine: PlayerEngine, aspect: AspectMode) {
    this.#recovery.notePlaying()
    const positionMs = this.#place.startMs + engine.positionMs
    const durationMs = this.#place.durationOf(source, engine) || null
    this.#now.publish({ phase: 'playing', contentId: contentId(source), aspect, positionMs, durationMs })
    this.#place.notePlaying(engine)
  }

  notePause() {
    if (!('positionMs' in this.#now.state)) return
    this.#place.progress.frozen.expectFrozen(false)
    this.#now.publish({ ...this.#now.state, phase: 'paused' })
  }

  noteResume() {
    if (!('positionMs' in this.#now.state)) return
    this.#place.progress.frozen.expectFrozen(false)
    this.#place.progress.startAt(this.#now.state.positionMs)
    this.#now.publish({ ...this.#now.state, phase: 'playing' })
  }

  notePosition(positionMs: number) {
    const { state } = this.#now
    // It may still be the one of the source before.
    if (state.phase === 'opening') return
    if (state.phase === 'stalled') {
      if (positionMs !== this.#place.progress.positionMs) this.#now.publish({ ...state, phase: 'playing', positionMs })
    } else if ('positionMs' in state && seconds(positionMs) !== seconds(state.positionMs)) {
      this.#now.publish({ ...state, positionMs })
    }
    this.#place.notePosition(positionMs)
  }

  #onDuration(source: PlaybackSource, engine: PlayerEngine, ofStreamMs: number) {
    const { state } = this.#now
    const durationMs = this.#place.durationOf(source, engine)
    this.#place.noteDuration(ofStreamMs)
    if ('durationMs' in state && durationMs > 0 && durationMs !== state.durationMs) {
      this.#now.publish({ ...state, durationMs })
    }
  }
}

const seconds = (ms: number) => Math.floor(ms / 1000)
