import type { PlayerEngine } from '../player_engine.ts'
import type { NowPlaying } from './now_playing.ts'
import type { PlaybackPlace } from './playback_place.ts'
import type { PlaybackSource } from './playback_source.ts'
import type { PlayerTracks } from './track_preferences.ts'

/** Notes in the player's state how the engine plays. Failures are handled by `PlaybackRecovery`. */
export class PlaybackEvents {
  readonly #now: NowPlaying
  readonly #place: PlaybackPlace
  readonly #tracks: PlayerTracks

  constructor(now: NowPlaying, place: PlaybackPlace, tracks: PlayerTracks) {
    this.#now = now
    this.#place = place
    this.#tracks = tracks
  }

  /** Starts listening to an engine. Returns the functions that stop the listening. */
  connect(engine: PlayerEngine) {
    const now = this.#now
    const place = this.#place
    return [
      engine.positionChanges.listen(now.heard((positionMs) => this.notePosition(place.startMs + positionMs))),
      engine.durationChanges.listen(now.heard((durationMs, source) => this.#onDuration(source, engine, durationMs))),
      engine.playingChanges.listen(now.heard((isPlaying, source) => this.#onPlaying(source, engine, isPlaying))),
      engine.trackChanges.listen(
        now.heard((tracks) => {
          this.#tracks.apply(engine, tracks)
          now.tracks.emit()
        }),
      ),
      engine.stats.listen(now.heard((stats) => place.noteStats(stats))),
    ]
  }

  /** Notes pauses, too: the browser and the keyboard have buttons that pause the engine directly. */
  #onPlaying(source: PlaybackSource, engine: PlayerEngine, isPlaying: boolean) {
    if (!isPlaying) {
      if (engine.paused) this.notePause()
      return
    }
    this.#place.progress.isEndSuspected = false
    if (!engine.paused) this.noteResume()
    const times = this.#place.timesOf(source, engine)
    if (this.#now.happened({ what: 'began', times })) this.#place.notePlaying(engine)
  }

  /** False if nothing was playing. */
  notePause(): boolean {
    const isPause = this.#now.happened({ what: 'paused' })
    if (isPause) this.#place.progress.frozen.expectFrozen(false)
    return isPause
  }

  noteResume() {
    if (this.#now.happened({ what: 'resumed' })) this.#place.progress.goOn()
  }

  notePosition(positionMs: number) {
    // While a source opens, the engine may still tell the position in the previous one.
    if (this.#now.state.phase === 'opening') return
    if (positionMs !== this.#place.progress.positionMs) this.#now.happened({ what: 'moved', positionMs })
    this.#place.notePosition(positionMs)
  }

  #onDuration(source: PlaybackSource, engine: PlayerEngine, ofStreamMs: number) {
    this.#place.noteDuration(ofStreamMs)
    const { durationMs } = this.#place.timesOf(source, engine)
    if (durationMs !== null) this.#now.happened({ what: 'measured', durationMs })
  }
}
