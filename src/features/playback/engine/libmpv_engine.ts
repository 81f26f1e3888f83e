import { streamFailure, type StreamFailure } from '../../../core/errors/stream_failure.ts'
import { AppLogger } from '../../../core/log/logger.ts'
import type { Remote } from '../../../platform/calls/peer.ts'
import type {
  ChangeableMpvProperty,
  MpvEvent,
  MpvOptions,
  MpvService,
  WatchedMpvProperty,
} from '../../../platform/contracts.ts'
import { bufferBytesForSeconds } from './buffer_size.ts'
import type { Emitter } from '../../../core/state/emitter.ts'
import { EngineSignals } from './engine_signals.ts'
import { allStatsProperties, lightStatsProperties, statsFrom } from './libmpv_stats.ts'
import { Picture } from './picture.ts'
import type { DrawingOrder } from './picture_worker.ts'
import {
  noStats,
  noTracks,
  type AspectMode,
  type PlaybackStats,
  type PlayerEngine,
  type TrackSelection,
} from '../player_engine.ts'

/** How far libmpv looks into a live stream before it plays. */
const liveOpenTuning = { 'demuxer-lavf-analyzeduration': '0.5', 'demuxer-lavf-probesize': '1000000' } as const
type TunedProperty = keyof typeof liveOpenTuning
const tunedProperties = Object.keys(liveOpenTuning) as TunedProperty[]
/**
 * libmpv's default values. It reports the default size as 0 but doesn't accept 0 as a new value, so this is the size
 * that 0 stands for.
 */
const defaultOpenTuning = { 'demuxer-lavf-analyzeduration': '0', 'demuxer-lavf-probesize': '5000000' } as const

/**
 * Plays with libmpv, which the host runs in a process of its own. If that dies, the next stream starts another process.
 */
export class LibmpvEngine extends EngineSignals implements PlayerEngine {
  tracks = noTracks
  selection: TrackSelection = { audio: null, subtitle: null, video: null }

  readonly #mpv: Remote<MpvService>
  readonly #options: MpvOptions
  readonly #screen: Screen | null
  readonly #stopping = new AbortController()
  readonly #timer = setInterval(() => this.#pollStats(), 1000)
  /** The id of the running player process. */
  #player: Promise<string> | null = null
  #playerEnd: Promise<unknown> = Promise.resolve()
  /** The settings made so far, which are repeated when another player process starts. */
  readonly #settings = new Map<ChangeableMpvProperty, string>()
  #savedTuning: Map<TunedProperty, string> | null = null
  #hasStream = false
  /** True from `open` until libmpv begins with the new stream. Until then, its events are about the previous stream. */
  #isWaiting = false
  #isPaused = false
  #pictureSize: Pick<PlaybackStats, 'width' | 'height'> = noStats
  #wantsAllStats = false
  #lastStats = noStats

  /** `mediaPort` is the port at which the host serves the decoded pictures. */
  constructor(mpv: Remote<MpvService>, mediaPort: number, options: MpvOptions) {
    super()
    this.#mpv = mpv
    this.#options = options
    this.#screen = options.hasPicture ? new Screen(mediaPort, this.pictureInPictureChanges) : null
  }

  /** Starts a player process, unless one runs. `open` does this, too. */
  start(): Promise<string> {
    this.#player ??= this.#startPlayer()
    return this.#player
  }

  async open(address: string, headers: Readonly<Record<string, string>>) {
    const player = await this.start()
    this.positionMs = this.durationMs = 0
    this.#isWaiting = this.#hasStream = true
    this.setPlaying(false)
    try {
      await this.#mpv.open(player, address, headers)
    } catch (error) {
      this.#hasStream = false
      throw error
    }
  }

  play() {
    return this.#change('pause', 'no')
  }

  pause() {
    return this.#change('pause', 'yes')
  }

  seek(positionMs: number) {
    return this.#change('time-pos', String(positionMs / 1000))
  }

  canSeekTo() {
    return this.durationMs > 0
  }

  setVolume(level: number) {
    return this.#keep('volume', String(level * 100))
  }

  setAudioTrack(trackId: string) {
    return this.#change('aid', trackId)
  }

  /** The id "no" switches subtitles off. */
  setSubtitleTrack(trackId: string) {
    return this.#change('sid', trackId)
  }

  async setLowestRendition(lowest: boolean) {
    await this.#attempt(`setLowestRendition(${lowest})`, () => this.#keep('hls-bitrate', lowest ? 'min' : 'no'))
  }

  setStatsEnabled(enabled: boolean) {
    const isNew = enabled && !this.#wantsAllStats
    this.#wantsAllStats = enabled
    if (isNew) this.#pollStats()
  }

  async setBufferSeconds(seconds: number) {
    const bytes = String(bufferBytesForSeconds(seconds))
    await this.#keep('demuxer-max-bytes', bytes)
    await this.#keep('demuxer-max-back-bytes', bytes)
  }

  async applyLiveOpenTuning() {
    if (this.#savedTuning) return true
    return this.#attempt('applyLiveOpenTuning', async () => {
      const values = await this.#mpv.read(await this.start(), tunedProperties)
      this.#savedTuning = new Map(
        tunedProperties.map((name, i) => [name, Number(values[i]) > 0 ? values[i]! : defaultOpenTuning[name]]),
      )
      for (const name of tunedProperties) await this.#keep(name, liveOpenTuning[name])
    })
  }

  async restoreDefaultOpenTuning() {
    const saved = this.#savedTuning
    if (!saved) return false
    return this.#attempt('restoreDefaultOpenTuning', async () => {
      for (const [name, value] of saved) await this.#keep(name, value)
      this.#savedTuning = null
    })
  }

  async captureFrame() {
    return this.#screen && this.#pictureSize.width ? this.#screen.picture.capture() : null
  }

  async enterPictureInPicture() {
    await this.#screen?.picture.enterPictureInPicture()
  }

  showIn(place: HTMLElement) {
    this.#screen?.picture.showIn(place)
  }

  setAspect(mode: AspectMode) {
    this.#screen?.picture.setAspect(mode)
  }

  async dispose() {
    clearInterval(this.#timer)
    this.#stopping.abort()
    this.#screen?.close()
    this.closeSignals()
    await this.#playerEnd
  }

  get buffering() {
    return this.#hasStream && !this.playing && !this.#isPaused
  }

  get paused() {
    return this.#hasStream && this.#isPaused
  }

  async #startPlayer(): Promise<string> {
    const id = crypto.randomUUID()
    const { promise: isReady, resolve, reject } = Promise.withResolvers<void>()
    const hear = (event: MpvEvent) => (event.type === 'ready' ? resolve() : this.#hear(event))
    const end = this.#mpv.run(id, this.#options, hear, this.#stopping.signal)
    this.#playerEnd = end.catch((error: unknown) => {
      this.#player = null
      reject(error)
      AppLogger.warn('libmpv has ended', error)
      if (this.#hasStream) this.#fail(streamFailure('decode', 'libmpv has ended'))
    })
    await isReady
    for (const [property, value] of this.#settings) await this.#mpv.change(id, property, value)
    this.#screen?.drawFrom(id)
    return id
  }

  #hear(event: Exclude<MpvEvent, { type: 'ready' }>) {
    if (this.#isWaiting && event.type !== 'opening') return
    switch (event.type) {
      case 'opening':
        this.#isWaiting = false
        return
      case 'changed':
        return this.#hearChange(event.property, event.value)
      case 'ended':
        this.#hasStream = false
        this.setPlaying(false)
        return this.completions.emit()
      case 'failed':
        this.#fail(event.failure)
    }
  }

  #hearChange(property: WatchedMpvProperty, value: string | null) {
    switch (property) {
      case 'core-idle':
        return this.setPlaying(value === 'no')
      case 'pause':
        this.#isPaused = value === 'yes'
        return
      case 'time-pos':
        if (value === null) return
        return this.setPosition(Number(value))
      case 'duration':
        if (value === null) return
        return this.setDuration(Number(value))
      case 'track-list':
        return this.#hearTracks(JSON.parse(value ?? '[]') as MpvTrack[])
      case 'video-params': {
        const { w = null, h = null } = JSON.parse(value ?? '{}') as { w?: number; h?: number }
        const isNew = w !== this.#pictureSize.width
        this.#pictureSize = { width: w, height: h }
        if (isNew && w !== null) this.#pollStats()
      }
    }
  }

  #hearTracks(tracks: readonly MpvTrack[]) {
    const ofType = (wanted: MpvTrack['type']) =>
      tracks
        .filter(({ type }) => type === wanted)
        .map(({ id, title = null, lang = null, codec = null, 'demux-bitrate': bitrate = null }) => ({
          id: String(id),
          title,
          language: lang,
          codec,
          bitrate,
        }))
    const selected = (wanted: MpvTrack['type']) => {
      const track = tracks.find(({ type, selected }) => type === wanted && selected)
      return track ? String(track.id) : null
    }
    this.tracks = { audio: ofType('audio'), subtitle: ofType('sub'), video: ofType('video') }
    this.selection = { audio: selected('audio'), subtitle: selected('sub'), video: selected('video') }
    this.setSoundOnly(this.tracks.audio.length > 0 && this.tracks.video.length === 0)
    this.trackChanges.emit(this.tracks)
  }

  #pollStats() {
    this.#readStats().catch((error: unknown) => AppLogger.debug(`stats poll failed: ${String(error)}`))
  }

  async #readStats() {
    const player = await this.#player
    if (!player) return
    const names = this.#wantsAllStats ? allStatsProperties : lightStatsProperties
    const values = await this.#mpv.read(player, names)
    const stats = statsFrom(new Map(names.map((name, i) => [name, values[i]!])), this.#pictureSize)
    // While the statistics are shown, unchanged ones are sent too, since a screen that has just opened has none yet.
    if (!this.#wantsAllStats && JSON.stringify(stats) === JSON.stringify(this.#lastStats)) return
    this.#lastStats = stats
    this.stats.emit(stats)
  }

  /** Runs the action. False if it has failed, which is only logged. */
  async #attempt(what: string, action: () => Promise<void>): Promise<boolean> {
    try {
      await action()
      return true
    } catch (error) {
      AppLogger.debug(`${what} failed: ${String(error)}`)
      return false
    }
  }

  async #keep(property: ChangeableMpvProperty, value: string) {
    this.#settings.set(property, value)
    await this.#change(property, value)
  }

  async #change(property: ChangeableMpvProperty, value: string) {
    const player = await this.#player
    if (player) await this.#mpv.change(player, property, value)
  }

  #fail(failure: StreamFailure) {
    this.#hasStream = false
    this.setPlaying(false)
    this.errors.emit(failure)
  }
}

interface MpvTrack {
  readonly id: number
  readonly type: 'video' | 'audio' | 'sub'
  readonly selected: boolean
  readonly title?: string
  readonly lang?: string
  readonly codec?: string
  readonly 'demux-bitrate'?: number
}

/** A canvas on which a worker draws, so that a busy page doesn't hold the picture up. */
class Screen {
  readonly picture: Picture
  readonly #worker = new Worker(new URL('./picture_worker.ts', import.meta.url), { type: 'module' })
  readonly #mediaPort: number

  constructor(mediaPort: number, pictureInPictureChanges: Emitter<boolean>) {
    this.#mediaPort = mediaPort
    const canvas = document.createElement('canvas')
    this.picture = new Picture(canvas, pictureInPictureChanges)
    const offscreen = canvas.transferControlToOffscreen()
    this.#order({ canvas: offscreen }, [offscreen])
  }

  drawFrom(player: string) {
    this.#order({ address: `http://${location.hostname}:${this.#mediaPort}/${player}/pictures` })
  }

  close() {
    this.#worker.terminate()
    this.picture.remove()
  }

  #order(order: DrawingOrder, transferred: Transferable[] = []) {
    this.#worker.postMessage(order, transferred)
  }
}
