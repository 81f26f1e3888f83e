import { AppLogger } from '../../../core/log/logger.ts'
import type { Container } from '../../../core/state/container.ts'
import type { EngineError, PlayerEngine } from '../player_engine.ts'
import type { EngineSlot } from './engine_slot.ts'
import type { NowPlaying } from './now_playing.ts'
import type { OpenOptions, PlaybackPlace } from './playback_place.ts'
import { askForReachability, reportPlaybackError, warn } from './playback_reports.ts'
import { channelOf, contentId, reconnectsOnFailure, sourceTraits, type PlaybackSource } from './playback_source.ts'
import { noError, playerErrorOf, type PlayerError } from './player_error.ts'
import { withReachability, type PlayerMissingState, type PlayerState } from './player_state.ts'
import { ReconnectCascade } from './reconnect_cascade.ts'
import { remedyFor, SecondChances } from './remedy.ts'

const openTimeoutMs = 12_000
const stillMovingMs = 3000
const recoveryMs = 6000

/** How a player gets a source to play. */
export interface SourceOpening {
  /** As if the user had opened it just now. */
  open(source: PlaybackSource, options: OpenOptions): Promise<void>
  /** Gives the present engine the source's address. */
  load(source: PlaybackSource): Promise<void>
}

/** Notices when a source doesn't play as it should, and does something about it: tries again, waits, or gives up. */
export class PlaybackRecovery {
  readonly #container: Container
  readonly #now: NowPlaying
  readonly #slot: EngineSlot
  readonly #place: PlaybackPlace
  readonly #opening: SourceOpening
  readonly #cascade = new ReconnectCascade()
  readonly #chances = new SecondChances()
  #watchdog: ReturnType<typeof setInterval> | undefined

  constructor(container: Container, now: NowPlaying, slot: EngineSlot, place: PlaybackPlace, opening: SourceOpening) {
    this.#container = container
    this.#now = now
    this.#slot = slot
    this.#place = place
    this.#opening = opening
  }

  /** The user opens a source. */
  renewChances() {
    this.#chances.startOver()
    this.#place.progress.frozen.expectFrozen(false)
  }

  start() {
    this.#cascade.startOver()
    clearInterval(this.#watchdog)
    this.#watchdog = setInterval(() => this.#watch(), 1000)
  }

  stop() {
    clearInterval(this.#watchdog)
  }

  publishOpening(source: PlaybackSource, aspect = this.#now.aspect) {
    const { isSlow, lastError } = this.#cascade
    this.#now.publish({ phase: 'opening', contentId: contentId(source), aspect, slowRetry: isSlow, lastError })
  }

  sourceLoads() {
    this.#now.later(openTimeoutMs, () => this.#onOpenTimeout())
  }

  notePlaying() {
    this.#cascade.notePlaying()
  }

  onCompletion(source: PlaybackSource, engine: PlayerEngine) {
    if (sourceTraits(source).finite) {
      this.#place.flush()
      this.#now.publish({ phase: 'ended', contentId: contentId(source), aspect: this.#now.aspect })
    } else if (this.#isMoving(engine)) {
      AppLogger.info('live completed while playing — watching for a real end')
      this.#place.progress.isEndSuspected = true
    } else {
      AppLogger.info('live stream ended — treating as a drop, reconnecting')
      this.#reconnect(source, { ...noError, kind: 'connectionFailure', message: 'Stream ended' })
    }
  }

  onError(source: PlaybackSource, error: EngineError) {
    const { phase } = this.#now.state
    if (error.message === '' || phase === 'ended') return
    const told = playerErrorOf(error)
    const isPlaying = phase === 'playing' && this.#isMoving(this.#slot.engine!)
    const remedy = remedyFor(error, told.kind, { isReconnecting: this.#cascade.isRunning, isPlaying }, this.#chances)
    AppLogger.info(`player: ${told.kind}, so ${remedy}: ${error.message}`)
    this.#report(error.message)
    this.#cascade.noteTrouble()
    const { movedAt } = this.#place.progress
    switch (remedy) {
      case 'tell':
        this.#now.notice(told.kind)
        break
      case 'reportMissing':
        if (source.kind === 'recording') this.#reportMissingFile(contentId(source))
        else this.reportMissing(contentId(source), source.kind === 'live' ? 'providerGone' : 'missingRow')
        break
      case 'openAgain':
        this.#openAgain(source)
        break
      case 'waitForRecovery':
        this.#now.later(recoveryMs, () => {
          if (this.#place.progress.movedAt === movedAt) this.#reconnect(source, told)
        })
        break
      case 'reconnect':
        this.#reconnect(source, told)
        break
      case 'giveUp':
        this.fail(told)
    }
  }

  fail(error: PlayerError) {
    const { source } = this.#now
    this.giveUp({ phase: 'failed', contentId: source ? contentId(source) : 0, error })
  }

  reportMissing(contentId: number, reason: PlayerMissingState['reason'], isRecording = false) {
    if (isRecording) this.#report('Recording is missing from the library, or has no file', 'recording_missing')
    else this.#report('Content not found — the item is no longer in the catalog', 'content_not_found')
    this.giveUp({ phase: 'missing', contentId, reason })
  }

  #reportMissingFile(recordingId: number) {
    const message = 'Recording file is no longer on disk'
    this.#report(message, 'recording_file_missing')
    this.giveUp({ phase: 'unavailable', contentId: recordingId, message, kind: 'other' })
  }

  /** Nothing goes on sounding behind the message, and the next source gets a new engine. */
  giveUp(state: PlayerState) {
    this.#place.flush()
    this.#now.startRun()
    this.#slot.engine?.pause().catch(warn('player.pause failed'))
    this.#slot.outdate()
    this.#now.publish(state)
  }

  /** For the user it's still the same opening. */
  #openAgain(source: PlaybackSource) {
    this.#opening.open(source, this.#place.here).catch(warn('player.open failed'))
  }

  #reconnect(source: PlaybackSource, failure: PlayerError) {
    if (this.#now.state.phase === 'paused') {
      // It must not begin to play by itself. The end of the pause opens it again.
      this.#now.startRun()
      return
    }
    const isUnclear = failure.kind === 'generic' || failure.kind === 'refused'
    const error: PlayerError = isUnclear ? { ...failure, kind: 'connectionFailure' } : failure
    const wasSlow = this.#cascade.isSlow
    const next = reconnectsOnFailure(source) ? this.#cascade.next(error, sourceTraits(source).finite) : null
    if (!next) {
      this.fail(error)
      this.#askForReachability()
      return
    }
    const { attempt, delayMs, slow } = next
    if (slow && !wasSlow) {
      const message = `Reconnect failed ${attempt} times in a row — still retrying slowly`
      this.#report(message, 'reconnect_exhausted', attempt)
    }
    this.#place.startAgain(source)
    this.#now.startRun()
    const { aspect } = this.#now
    const dueAt = new Date(Date.now() + delayMs)
    this.#now.publish({ phase: 'retrying', contentId: contentId(source), aspect, attempt, dueAt, error, slow })
    this.#now.later(delayMs, () => {
      this.publishOpening(source)
      this.#opening.load(source).catch(warn('player.open failed'))
    })
    if (slow) this.#askForReachability()
  }

  /** Runs every second. */
  #watch() {
    const { engine } = this.#slot
    const { source, state } = this.#now
    if (!engine || !source || !this.#now.isHeard() || (state.phase !== 'playing' && state.phase !== 'stalled')) return
    switch (this.#place.progress.trouble(engine)) {
      case null:
        this.#cascade.settle()
        break
      case 'stalled':
        if (state.phase === 'playing') this.#now.publish({ ...state, phase: 'stalled' })
        break
      case 'lost': {
        const error: PlayerError = { ...noError, kind: 'streamStall', message: 'Stream stalled for 20s' }
        if (source.kind === 'live') this.#reconnect(source, error)
        else this.fail(error)
        this.#askForReachability()
        break
      }
      case 'frozen':
        this.#report('Video stopped updating while sound continued', 'picture_frozen')
        if (this.#chances.take('frozen')) {
          this.#place.progress.frozen.expectFrozen(true)
          this.#openAgain(source)
        } else {
          this.fail({ ...noError, kind: 'pictureFrozen' })
        }
    }
  }

  #onOpenTimeout() {
    const { source, state } = this.#now
    if (state.phase !== 'opening' || !source) return
    AppLogger.warn('player: open timed out after 12s — escalating')
    const message = 'Stream did not start within 12s'
    if (!this.#cascade.isRunning) this.#report(message, 'open_timed_out', 12)
    this.#reconnect(source, { ...noError, kind: 'connectionFailure', message })
  }

  #isMoving(engine: PlayerEngine) {
    return engine.playing && performance.now() - this.#place.progress.movedAt <= stillMovingMs
  }

  #askForReachability() {
    const { isNewest } = this.#now
    askForReachability(this.#container).then((reachability) => {
      if (!isNewest() || reachability === 'unknown') return
      this.#cascade.lastError = { ...this.#cascade.lastError, reachability }
      this.#now.publish(withReachability(this.#now.state, reachability))
    }, warn('network not asked'))
  }

  #report(message: string, code?: string, number?: number) {
    const { source } = this.#now
    reportPlaybackError(this.#container, { message, code, number, channel: source && channelOf(source) })
  }
}
