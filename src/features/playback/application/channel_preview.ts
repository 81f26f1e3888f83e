import { networkHealth, platform } from '../../../platform/services.ts'
import { failureTable } from '../../../core/errors/failure_table.ts'
import { streamFailure, streamFailureOf, type StreamFailure } from '../../../core/errors/stream_failure.ts'
import { AppLogger } from '../../../core/log/logger.ts'
import { connectTimeoutSetting, receiveTimeoutSetting } from '../../../core/settings/app_settings.ts'
import { isPlayableStreamAddress } from '../../../core/network/allowed_addresses.ts'
import { valueOr } from '../../../core/state/async.ts'
import type { Container } from '../../../core/state/container.ts'
import { NewestRun } from '../../../core/state/newest_run.ts'
import { maskOf } from '../../library/application/category_exclusion.ts'
import { isPlaylistRecording } from '../../library/application/recording_list.ts'
import { Emitter, type Stream } from '../../../core/state/emitter.ts'
import type { PlayerEngine } from '../player_engine.ts'
import type { EngineSlot } from './engine_slot.ts'
import { previewEngineFactory } from './engines.ts'
import { findLiveSource } from './live_source.ts'
import { PicturePlayer } from './picture_player.ts'
import { pictureSeconds, PlaybackProgress } from './playback_progress.ts'
import { warn } from './playback_reports.ts'
import { sourceHeaders, type LiveChannelSource } from './playback_source.ts'
import { PreviewRetries } from './preview_retries.ts'

export interface ChannelPreviewState {
  /** `loading` also stands for a picture that has stopped moving. */
  readonly status: 'idle' | 'loading' | 'playing' | 'error'
  readonly channelId: number | null
  /** Null unless `status` is `error`. */
  readonly message: string | null
}

const idle: ChannelPreviewState = { status: 'idle', channelId: null, message: null }

/** The small live picture beside the channel list. After a failure it is opened again as long as it is wanted. */
export class ChannelPreviewController extends PicturePlayer {
  #state = idle
  readonly #states = new Emitter<ChannelPreviewState>()
  readonly stateChanges: Stream<ChannelPreviewState> = this.#states
  readonly #runs = new NewestRun()
  #source: LiveChannelSource | null = null
  /** Whether the engine plays the channel that is wanted now. If not, its events are ignored. */
  #isHeard = () => false
  #progress = new PlaybackProgress()
  readonly #retries = new PreviewRetries()
  #isHostReported = false
  #watchdog: ReturnType<typeof setInterval> | undefined
  #stopWatch = () => {}
  #isAway = false

  constructor(container: Container) {
    super(container, previewEngineFactory)
    this.slot.setAspect('fill')
    this.slot.setMuted(true)
    this.slot.setLowestRendition(true)
    // Builds the engine in advance. If that fails, the first channel that needs the engine reports it.
    this.slot.ensure().catch(() => {})
    container.listen(networkHealth, () => container.read(networkHealth) === 'online' && this.#retryFailed())
  }

  get state() {
    return this.#state
  }

  /** The channel that the engine plays or is about to play. */
  get channel() {
    return this.#source?.channel ?? null
  }

  /** Shows the channel, unless it is shown already. */
  async preview(channelId: number, isMuted: boolean) {
    if (channelId === this.#state.channelId && this.#state.status !== 'error') return
    this.slot.setMuted(isMuted)
    await this.#show(channelId)
  }

  /** Opens the channel again at once, without waiting for the next automatic try. */
  async retry() {
    if (this.#state.channelId !== null) await this.#show(this.#state.channelId)
  }

  /** Ends the preview. Resolves once the connection to the provider is closed. */
  async stop() {
    this.#leaveChannel()
    await this.slot.release()
  }

  /** Ends the preview, for callers that needn't wait for it. */
  release() {
    this.stop().catch(() => {}) // never fails
  }

  /** Goes on with the channel that the player shows, over the same connection. False if that isn't possible. */
  takeOver(player: PicturePlayer, isMuted: boolean): boolean {
    this.slot.setMuted(isMuted)
    const source = player.giveTo(this.slot)
    const { engine } = this.slot
    if (!source || !engine) return false
    this.#retries.startOver()
    this.#listenTo(source, this.#runs.start())
    // The channel may have been paused in the player.
    if (engine.paused) engine.play().catch(warn('preview.play failed'))
    this.#publish({ status: engine.playing ? 'playing' : 'loading', channelId: source.channel.id, message: null })
    return true
  }

  giveTo(slot: EngineSlot): LiveChannelSource | null {
    const source = this.#source
    if (!source || !this.#isHeard() || !slot.takeOver(this.slot)) return null
    this.#leaveChannel()
    return source
  }

  /** Called when the program goes out of sight. */
  async onAppPaused() {
    this.#isAway = true
    const { channelId } = this.#state
    if (channelId === null) return
    this.#runs.cancel()
    this.#publish({ status: 'loading', channelId, message: null })
    await this.slot.release()
  }

  async onAppResumed() {
    if (!this.#isAway) return
    this.#isAway = false
    await this.retry()
  }

  async dispose() {
    const stopping = this.stop()
    this.#states.close()
    await stopping
  }

  async #show(channelId: number) {
    this.#retries.startOver()
    this.#publish({ status: 'loading', channelId, message: null })
    await this.#open(channelId)
  }

  async #open(channelId: number) {
    const isNewest = this.#runs.start()
    if (this.#isAway) return
    try {
      const source = await findLiveSource(this.container, channelId)
      if (!isNewest()) return
      if (!source) {
        await this.stop()
        return
      }
      this.#source = source
      const engine = await this.slot.ensure()
      if (!engine || !isNewest()) return
      const { streamUrl } = source.channel
      if (!isPlayableStreamAddress(streamUrl)) throw new Error('only addresses of network streams can be previewed')
      this.#listenTo(source, isNewest)
      await engine.open(streamUrl, sourceHeaders(source, streamUrl))
      if (isNewest()) this.slot.sourceOpened()
    } catch (error) {
      if (isNewest()) this.#fail(streamFailureOf(error))
    }
  }

  #listenTo(source: LiveChannelSource, isNewest: () => boolean) {
    this.#source = source
    this.#isHeard = isNewest
    this.#isHostReported = false
    this.#progress = new PlaybackProgress()
    this.tracks.startOver()
    clearInterval(this.#watchdog)
    this.#watchdog = setInterval(() => this.#watch(), 1000)
    this.#watchChannel(source)
  }

  #watchChannel({ playlist, channel }: LiveChannelSource) {
    this.#stopWatch()
    const mask = maskOf({ kind: 'live', id: channel.id })
    let before = valueOr(this.container.read(mask), undefined)
    const isRecording = isPlaylistRecording(playlist.id)
    const stops = [
      // Closes the channel when it becomes hidden or locked. A channel that was hidden before stays open, since the
      // user may look at it while editing the lists.
      this.container.listen(mask, () => {
        const now = valueOr(this.container.read(mask), undefined)
        const leaves = now === 'locked' || (now === 'hidden' && before === null)
        before = now
        if (leaves && this.#state.channelId === channel.id) this.release()
      }),
      // A preview that has failed is opened again after a recording, which may have needed the connection.
      this.container.listen(isRecording, () => this.container.read(isRecording) || this.#retryFailed()),
    ]
    this.#stopWatch = () => stops.forEach((stop) => stop())
  }

  #retryFailed() {
    if (this.#state.status === 'error') this.retry().catch(() => {}) // never fails
  }

  protected connect(engine: PlayerEngine) {
    const heard =
      <T>(handle: (value: T) => void) =>
      (value: T) => {
        if (this.#isHeard()) handle(value)
      }
    return [
      engine.errors.listen(heard((error) => this.#onError(error))),
      engine.playingChanges.listen(heard((isPlaying) => isPlaying && this.#notePlaying())),
      engine.positionChanges.listen(heard((positionMs) => this.#onPosition(positionMs))),
      engine.trackChanges.listen(heard((tracks) => this.tracks.apply(engine, tracks))),
      engine.stats.listen(heard((stats) => this.#progress.noteStats(stats))),
      engine.completions.listen(heard(() => this.#fail(streamFailure('ended', 'the stream has ended')))),
    ]
  }

  #notePlaying() {
    const { status, channelId } = this.#state
    this.#retries.notePlaying()
    if (status !== 'playing') this.#publish({ status: 'playing', channelId, message: null })
  }

  #onPosition(positionMs: number) {
    this.#progress.notePosition(positionMs)
    if (this.#isHostReported || positionMs <= 0 || this.#state.status === 'error') return
    this.#isHostReported = true
    this.container
      .read(platform)
      .networkHealth.reportHostSuccess(hostOf(this.#source))
      .catch(warn('network health not told'))
  }

  /** Runs every second. */
  #watch() {
    const { engine } = this.slot
    if (!engine || !this.#isHeard()) return
    const { status, channelId } = this.#state
    switch (this.#progress.trouble(engine, this.#patienceSeconds())) {
      case null:
        if (engine.playing) this.#notePlaying()
        break
      case 'stalled':
        if (status === 'playing') this.#publish({ status: 'loading', channelId, message: null })
        break
      case 'lost':
      case 'frozen':
        this.#fail(streamFailure('frozen', 'the picture stands still'))
        // Closes the stream. If it went on later, its sound would play while the preview shows the failure.
        if (this.#state.status === 'error') this.slot.release().catch(() => {}) // never fails
    }
  }

  /** How long the preview may stand still. Its first picture may take longer: the provider has to answer first. */
  #patienceSeconds() {
    const silenceSeconds = this.container.read(receiveTimeoutSetting)
    if (this.#progress.playedMs > 0) return silenceSeconds
    return Math.max(silenceSeconds, this.container.read(connectTimeoutSetting) + pictureSeconds)
  }

  #onError(failure: StreamFailure) {
    // A picture without its sound plays on, since that is better than none.
    if (failure.kind !== 'soundLeftOut') this.#fail(failure)
  }

  #fail({ kind, message, httpStatus, mayPass }: StreamFailure) {
    const { channelId } = this.#state
    if (channelId === null) return
    const { delayMs, isSilent } = this.#retries.next(mayPass)
    AppLogger.warn(`ChannelPreview: channel ${channelId} failed, again in ${delayMs} ms: ${message}`)
    const isNewest = this.#runs.start()
    setTimeout(() => {
      if (isNewest()) this.#open(channelId).catch(() => {}) // never fails
    }, delayMs)
    if (isSilent) {
      this.#publish({ status: 'loading', channelId, message: null })
      return
    }
    this.#publish({ status: 'error', channelId, message })
    const { network } = failureTable[kind]
    if (!network || httpStatus !== null) return
    this.container
      .read(platform)
      .networkHealth.reportHostFailure(hostOf(this.#source), network)
      .catch(warn('network health not told'))
  }

  #leaveChannel() {
    this.#runs.cancel()
    this.#source = null
    clearInterval(this.#watchdog)
    this.#stopWatch()
    this.#publish(idle)
  }

  #publish(state: ChannelPreviewState) {
    this.#state = state
    this.#states.emit(state)
  }
}

const hostOf = (source: LiveChannelSource | null) => URL.parse(source?.channel.streamUrl ?? '')?.hostname ?? ''
