import type { StreamFailure } from '../../../core/errors/stream_failure.ts'
import { Emitter } from '../../../core/state/emitter.ts'
import type { PlaybackStats, TrackList } from '../player_engine.ts'

/** The events of an engine, and the values whose changes they tell. */
export abstract class EngineSignals {
  readonly errors = new Emitter<StreamFailure>()
  readonly positionChanges = new Emitter<number>()
  readonly durationChanges = new Emitter<number>()
  readonly playingChanges = new Emitter<boolean>()
  readonly soundOnlyChanges = new Emitter<boolean>()
  readonly completions = new Emitter<void>()
  readonly trackChanges = new Emitter<TrackList>()
  readonly stats = new Emitter<PlaybackStats>()
  readonly pictureInPictureChanges = new Emitter<boolean>()

  playing = false
  isSoundOnly = false
  positionMs = 0
  durationMs = 0

  protected setPlaying(playing: boolean) {
    if (playing === this.playing) return
    this.playing = playing
    this.playingChanges.emit(playing)
  }

  protected setSoundOnly(isSoundOnly: boolean) {
    if (isSoundOnly === this.isSoundOnly) return
    this.isSoundOnly = isSoundOnly
    this.soundOnlyChanges.emit(isSoundOnly)
  }

  protected setPosition(seconds: number) {
    this.positionMs = Math.round(seconds * 1000)
    this.positionChanges.emit(this.positionMs)
  }

  protected setDuration(seconds: number) {
    const durationMs = Math.round(seconds * 1000)
    if (durationMs === this.durationMs) return
    this.durationMs = durationMs
    this.durationChanges.emit(durationMs)
  }

  protected closeSignals() {
    for (const signal of Object.values(this)) if (signal instanceof Emitter) signal.close()
  }
}
