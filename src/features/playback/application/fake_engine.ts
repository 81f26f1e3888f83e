/*
 * Stands in for a real engine without playing anything. A test drives it through `start`,
 * `moveTo`, `fail` and `showFrames`, which emit the signals that a real engine would send by
 * itself, while the player's own calls are written down in lists and flags. `open` puts playing,
 * position and duration back, so a test calls `start` after it to let the picture come.
 */
import type { StreamFailureKind } from '../../../core/errors/failure_table.ts'
import { streamFailure, type StreamFailure } from '../../../core/errors/stream_failure.ts'
import { EngineSignals } from '../engine/engine_signals.ts'
import { noStats, noTracks, type PlaybackStats, type PlayerEngine, type TrackList } from '../player_engine.ts'

/** For tests: an engine that does what the test tells it, and remembers what it was asked for. */
export class FakeEngine extends EngineSignals implements PlayerEngine {
  readonly opened: string[] = []
  /**
   * Filled together with `opened`, so the same index in both lists belongs to the same call.
   */
  readonly headers: Readonly<Record<string, string>>[] = []
  readonly seeks: number[] = []
  readonly chosenTracks: string[] = []
  volume = 1
  paused = false
  isLowest = false
  /** Whether `open` begins behind the part of the stream that the user has already seen. */
  leavesOut = false
  isDisposed = false
  onOpen = () => {}
  /** If set, every `open` and `seek` fails with this error. */
  refusal: Error | null = null

  buffering = false
  tracks: TrackList = noTracks
  readonly selection = { audio: null, subtitle: null, video: null }

  /** Acts as if the picture had come. */
  start(durationMs = 0) {
    this.playing = true
    this.buffering = false
    // Without a duration nothing is emitted and the old one stays. After `open` that is 0, so
    // `canSeekTo` remains false, as for a live stream.
    if (durationMs > 0) this.durationChanges.emit((this.durationMs = durationMs))
    this.playingChanges.emit(true)
  }

  moveTo(positionMs: number) {
    // Set before the signal, so that a listener that reads `positionMs` sees the new value.
    this.positionMs = positionMs
    this.positionChanges.emit(positionMs)
  }

  fail(kind: StreamFailureKind, more: Partial<StreamFailure> = {}, message: string = kind) {
    this.errors.emit(streamFailure(kind, message, more))
  }

  showFrames(renderedFrames: number | null, renderedAudioFrames: number | null, more: Partial<PlaybackStats> = {}) {
    // `more` is spread last and therefore wins over the two frame counts.
    this.stats.emit({ ...noStats, renderedFrames, renderedAudioFrames, ...more })
  }

  async open(address: string, headers: Readonly<Record<string, string>>, seenMs = 0) {
    this.opened.push(address)
    this.headers.push(headers)
    this.onOpen()
    this.playing = false
    // With `seenMs` 90000 the position becomes 90000 if `leavesOut` is set, else 0. No position
    // signal is sent.
    this.positionMs = this.leavesOut ? seenMs : 0
    this.durationMs = 0
    // Comes last, so a refused opening is still recorded and has already reset the state.
    if (this.refusal) throw this.refusal
  }
  async seek(positionMs: number) {
    this.seeks.push(positionMs)
    // A refused seek is recorded too, but the position stays where it was.
    if (this.refusal) throw this.refusal
    this.moveTo(positionMs)
  }
  async play() {
    this.paused = false
    this.setPlaying(true)
  }
  async pause() {
    this.paused = true
    this.setPlaying(false)
  }
  async setVolume(level: number) {
    this.volume = level
  }
  async setLowestRendition(isLowest: boolean) {
    this.isLowest = isLowest
  }
  async setAudioTrack(id: string) {
    this.chosenTracks.push(`audio ${id}`)
  }
  async setSubtitleTrack(id: string) {
    this.chosenTracks.push(`subtitle ${id}`)
  }
  async setBufferSeconds() {}
  async applyLiveOpenTuning() {
    return false
  }
  async restoreDefaultOpenTuning() {
    return false
  }
  async captureFrame() {
    return null
  }
  async enterPictureInPicture() {}
  canSeekTo() {
    return this.durationMs > 0
  }
  async dispose() {
    this.isDisposed = true
    this.playing = false
  }
  setStatsEnabled() {}
  showIn() {}
  setAspect() {}
}
