/*
 * Plays an address in the inherited `<video>`, through a URL that the host's relay gives for it.
 * Calls such as `play` and `seek` act on the element, and the element's events then report
 * playing, position, length, end and errors. `open` and `dispose` both go through `#release`,
 * which aborts what the previous `open` may still be waiting for.
 */
import { streamFailure } from '../../../core/errors/stream_failure.ts'
import { AppLogger } from '../../../core/log/logger.ts'
import type { Remote } from '../../../platform/calls/peer.ts'
import type { MediaService } from '../../../platform/contracts.ts'
import { PlaybackMeter } from './playback_meter.ts'
import { noStats, noTracks, type PlayerEngine, type TrackSelection } from '../player_engine.ts'
import { VideoEngine } from './video_engine.ts'

/**
 * The browser's own player with nothing around it, to compare the other engines with: it plays what Chromium knows by
 * itself, which is films and HLS.
 */
export class PlatformPlayerEngine extends VideoEngine implements PlayerEngine {
  readonly tracks = noTracks
  readonly selection: TrackSelection = { audio: null, subtitle: null, video: null }
  readonly #media: Remote<MediaService>
  #stopping = new AbortController()
  readonly #meter = new PlaybackMeter(this.video)
  readonly #timer = setInterval(() => this.stats.emit({ ...noStats, ...this.#meter.read() }), 1000)

  constructor(media: Remote<MediaService>) {
    super()
    this.#media = media
    this.video.crossOrigin = 'use-credentials'
    this.#listenToVideo()
  }

  async open(address: string, headers: Readonly<Record<string, string>>) {
    // This has to come before the signal is read, since it aborts the old controller and puts a
    // new one in its place.
    this.#release()
    const { signal } = this.#stopping
    this.setPlaying(false)
    this.setPosition(0)
    this.setDuration(0)
    // `relay` hands over the URL through a callback, so its own promise matters here just for a
    // failure.
    const url = await new Promise<string>((resolve, reject) => {
      this.#media.relay(address, headers, resolve, signal).catch(reject)
    })
    // Another `open` or `dispose` may have run during the wait. Without this check, the late URL
    // would replace the newer source.
    if (signal.aborted) return
    this.video.src = url
    this.trackChanges.emit(noTracks)
    await this.play()
  }

  async play() {
    await this.video.play().catch((error: DOMException) => {
      // The source was paused or replaced before it began.
      if (error.name !== 'AbortError') throw error
    })
  }

  async pause() {
    this.video.pause()
  }

  async seek(positionMs: number) {
    this.video.currentTime = positionMs / 1000
  }

  canSeekTo() {
    return this.durationMs > 0
  }

  async setAudioTrack(trackId: string) {
    AppLogger.info(`the platform player can't switch audio tracks (asked for ${trackId})`)
  }

  async setSubtitleTrack(trackId: string) {
    AppLogger.info(`the platform player can't switch subtitle tracks (asked for ${trackId})`)
  }

  async setLowestRendition() {}
  async setBufferSeconds() {}

  get buffering() {
    // Ready states 0 to 2 count as buffering: there is at most the present picture, and nothing
    // after it.
    return !this.video.paused && this.video.readyState < HTMLMediaElement.HAVE_FUTURE_DATA
  }

  override async dispose() {
    clearInterval(this.#timer)
    this.#release()
    await super.dispose()
  }

  #listenToVideo() {
    const video = this.video
    video.addEventListener('playing', () => this.setPlaying(true))
    for (const type of ['pause', 'waiting'] as const) video.addEventListener(type, () => this.setPlaying(false))
    video.addEventListener('timeupdate', () => this.setPosition(video.currentTime))
    video.addEventListener('durationchange', () => {
      // The length is NaN without a source and infinite for a live stream. Neither is passed on.
      if (Number.isFinite(video.duration)) this.setDuration(video.duration)
    })
    video.addEventListener('ended', () => this.completions.emit())
    video.addEventListener('error', () => {
      if (video.error) this.errors.emit(streamFailure('unknown', video.error.message))
    })
  }

  /**
   * Without `load`, the element would keep the old media even though its `src` is gone.
   */
  #release() {
    this.#stopping.abort()
    this.#stopping = new AbortController()
    this.video.removeAttribute('src')
    this.video.load()
  }
}
