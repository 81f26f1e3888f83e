import type { StreamFailureKind } from '../../../core/errors/failure_table.ts'
import { AppLogger } from '../../../core/log/logger.ts'
import type { Container } from '../../../core/state/container.ts'
import type { Stream } from '../../../core/state/emitter.ts'
import type { AspectMode, PlayerEngine } from '../player_engine.ts'
import { aspectFor, keepAspect, nextAspectMode } from './aspect_mode.ts'
import type { EngineSlot } from './engine_slot.ts'
import { mainEngineFactory } from './engines.ts'
import { NowPlaying } from './now_playing.ts'
import { PicturePlayer } from './picture_player.ts'
import { PlaybackEvents } from './playback_events.ts'
import { PlaybackOpening } from './playback_opening.ts'
import { PlaybackPlace, type OpenOptions } from './playback_place.ts'
import { PlaybackRecovery } from './playback_recovery.ts'
import { warn } from './playback_reports.ts'
import {
  contentId,
  isSameContent,
  reachableByOpening,
  scheduledMs,
  type LiveChannelSource,
  type PlaybackSource,
} from './playback_source.ts'
import type { PlayerState } from './player_state.ts'

/** Plays one source after another: opens it, tells how it goes, and does what the user asks for. */
export class PlayerController extends PicturePlayer {
  readonly #now = new NowPlaying()
  readonly #place: PlaybackPlace
  readonly #opening: PlaybackOpening
  readonly #recovery: PlaybackRecovery
  readonly #events: PlaybackEvents
  /** True after `takeOver`, until `open` is called. That call does nothing if it is for the same channel. */
  #isTakenOver = false
  /** True while the program is out of sight. */
  #isAway = false
  /** True if the picture is to play on when the user comes back to the program. */
  #resumesOnReturn = false

  readonly stateChanges: Stream<PlayerState> = this.#now.states
  readonly trackChanges: Stream<void> = this.#now.tracks
  /** Problems that don't stop the picture, such as missing sound. Each kind is reported once for each source. */
  readonly notices: Stream<StreamFailureKind> = this.#now.notices

  constructor(container: Container) {
    super(container, mainEngineFactory)
    this.#place = new PlaybackPlace(container, this.#now, () => this.slot.engine)
    this.#opening = new PlaybackOpening(container, this.#now, this.slot, this.#place, this.tracks)
    this.#recovery = new PlaybackRecovery(container, this.#now, this.slot, this.#place, this.#opening)
    this.#events = new PlaybackEvents(this.#now, this.#place, this.tracks)
  }

  get state() {
    return this.#now.state
  }

  /** The source that was asked for last. Null once the player is stopped. */
  get source() {
    return this.#now.source
  }

  /** Resolves once the engine has opened the source, or no longer tries to. `state` tells how it goes. */
  async open(source: PlaybackSource, options: OpenOptions = {}) {
    this.#recovery.forgetSeen()
    await this.#open(source, options)
  }

  async #open(source: PlaybackSource, options: OpenOptions) {
    const isThere = this.#isTakenOver && this.#now.isHeard() && isSameContent(this.source!, source)
    this.#isTakenOver = false
    if (isThere) return
    this.#resumesOnReturn = false
    this.#recovery.renewChances()
    await (this.#isAway ? this.#waitForReturn(source, options) : this.#recovery.open(source, options))
  }

  /** Shows that what the user asked for is no longer there. */
  reportMissing(contentId: number, isRecording = false) {
    this.#leaveSource()
    this.#recovery.reportMissing(contentId, 'missingRow', isRecording)
  }

  /** Shows that what the user asked for couldn't be looked up. Another try may help. */
  reportUnreadable(error: unknown) {
    this.#leaveSource()
    this.#recovery.reportUnreadable(error)
  }

  /** Opens the source once more where it was left, or the same content with newer records. */
  async reopen(source = this.source) {
    if (source) await this.#open(source, this.#place.here)
  }

  /** Where in the source the picture is. */
  get positionMs() {
    return this.#place.here.resumeAtMs
  }

  /** True while the position is kept without an open stream: the source plays elsewhere, or nobody sees the program. */
  get isStandingBy() {
    return this.state.phase === 'paused' && !this.slot.engine
  }

  /** Closes the source but keeps its position, such as while a receiver plays it. `resume` opens it again. */
  async standBy(source = this.source, options: OpenOptions = this.#place.here) {
    if (!source) return
    this.#resumesOnReturn = false
    this.#recovery.stop()
    this.#opening.start(source, options)
    const released = this.slot.release()
    const { resumeAtMs: positionMs, durationHintMs } = this.#place.here
    const picture = { contentId: contentId(source), aspect: aspectFor(this.container, source) }
    const durationMs = durationHintMs || scheduledMs(source) || null
    this.#now.happened({ what: 'stoodBy', picture: { ...picture, positionMs, durationMs } })
    await released
  }

  async replay() {
    if (this.source) await this.open(this.source, { resumeAtMs: 0 })
  }

  async stop() {
    this.#leaveSource()
    await this.slot.release()
  }

  async pause() {
    this.#resumesOnReturn = false
    if (this.#events.notePause()) await this.slot.engine?.pause().catch(warn('player.pause failed'))
  }

  async resume() {
    const { engine } = this.slot
    if (this.state.phase !== 'paused') return
    if (!engine || !this.#now.isHeard()) {
      // The stream was lost or closed during the pause.
      await this.reopen()
      return
    }
    this.#events.noteResume()
    await engine.play().catch(warn('player.play failed'))
  }

  async togglePlayPause() {
    await (this.state.phase === 'paused' ? this.resume() : this.pause())
  }

  /**
   * Jumps to a position. In a past programme, a jump forwards may lead slightly further, since the archive's addresses
   * can't express every position. Does nothing for a live channel.
   */
  async seekTo(positionMs: number) {
    const { source, state } = this
    const { engine } = this.slot
    if (!source || source.kind === 'live') return
    if (this.isStandingBy) {
      const { durationHintMs } = this.#place.here
      const resumeAtMs = Math.min(Math.max(positionMs, 0), durationHintMs || Infinity)
      await this.standBy(source, { resumeAtMs, durationHintMs })
    }
    if (!engine) return
    const target = Math.min(Math.max(positionMs, 0), this.#place.timesOf(source, engine).durationMs ?? Infinity)
    const inStreamMs = target - this.#place.startMs
    if ('positionMs' in state && engine.canSeekTo(inStreamMs)) {
      this.#place.noteSeek()
      this.#events.notePosition(target)
      await engine.seek(inStreamMs).catch(warn('player.seek failed'))
      return
    }
    const { resumeAtMs: fromMs, durationHintMs } = this.#place.here
    const resumeAtMs = reachableByOpening(source, fromMs, target)
    const isUnderWay = state.phase === 'opening' || state.phase === 'retrying' || state.phase === 'ended'
    if (resumeAtMs !== null && (source.kind === 'catchup' || isUnderWay)) {
      await this.open(source, { resumeAtMs, durationHintMs })
    }
  }

  async seekBy(deltaMs: number) {
    await this.seekTo(this.#place.here.resumeAtMs + deltaMs)
  }

  /** Changes to the next aspect, and returns it. It counts for all that the playlist offers. */
  async cycleAspect(): Promise<AspectMode> {
    const aspect = nextAspectMode('aspect' in this.state ? this.state.aspect : 'fit')
    this.slot.setAspect(aspect)
    this.#now.happened({ what: 'aspectChosen', aspect })
    if (this.source) await keepAspect(this.container, this.source, aspect)
    return aspect
  }

  async captureFrame() {
    return (await this.slot.engine?.captureFrame()) ?? null
  }

  /** Shows the picture in a window above all others. False if the browser refuses: it wants a key or tap before. */
  async enterPictureInPicture(): Promise<boolean> {
    const { engine } = this.slot
    if (!engine) return false
    return engine.enterPictureInPicture().then(
      () => true,
      (error: unknown) => {
        AppLogger.warn('no picture in picture', error)
        return false
      },
    )
  }

  /**
   * Goes on with the preview's channel, over the same connection. The next `open` does nothing if it is for that
   * channel.
   */
  takeOver(preview: PicturePlayer): boolean {
    const source = preview.giveTo(this.slot)
    const { engine } = this.slot
    if (!source || !engine) return false
    AppLogger.debug('player: took over the preview engine — no reconnect')
    const picture = { contentId: contentId(source), aspect: aspectFor(this.container, source) }
    this.#resumesOnReturn = false
    this.#now.isHeard = this.#recovery.start(source, {})
    this.slot.setAspect(picture.aspect)
    if (engine.playing) {
      this.#now.happened({ what: 'tookOver', picture: { ...picture, ...this.#place.timesOf(source, engine) } })
      this.#place.notePlaying(engine)
    } else {
      this.#now.happened({ what: 'opened', picture })
      this.#recovery.expectPicture()
    }
    this.tracks.apply(engine, engine.tracks)
    this.#isTakenOver = true
    return true
  }

  giveTo(slot: EngineSlot): LiveChannelSource | null {
    const { source, state } = this
    const isAlive = 'positionMs' in state && this.#now.isHeard() && !this.#place.progress.isEndSuspected
    if (source?.kind !== 'live' || !isAlive || !slot.takeOver(this.slot)) return null
    this.#leaveSource()
    return source
  }

  /** Called when the program goes out of sight. */
  async onAppPaused() {
    this.#isAway = true
    const { phase } = this.state
    if (phase === 'playing' || phase === 'stalled') {
      const pausing = this.pause()
      this.#resumesOnReturn = true
      await pausing
    } else if (phase === 'opening' || phase === 'retrying') await this.#waitForReturn()
  }

  async onAppResumed() {
    this.#isAway = false
    this.#place.progress.frozen.startOver()
    const resumes = this.#resumesOnReturn
    this.#resumesOnReturn = false
    if (resumes) await this.resume()
  }

  /** Stores how far a film has been watched, now: the program may be about to end. */
  saveProgress() {
    this.#place.save()
  }

  async dispose() {
    const stopping = this.stop()
    this.#now.close()
    await stopping
  }

  async #waitForReturn(source = this.source, options?: OpenOptions) {
    const waiting = this.standBy(source, options)
    this.#resumesOnReturn = true
    await waiting
  }

  #leaveSource() {
    this.#place.stop()
    this.#recovery.stop()
    this.#now.source = null
    this.#isTakenOver = false
    this.#resumesOnReturn = false
    this.#now.happened({ what: 'stopped' })
  }

  protected connect(engine: PlayerEngine) {
    return [...this.#events.connect(engine), ...this.#recovery.connect(engine)]
  }
}
