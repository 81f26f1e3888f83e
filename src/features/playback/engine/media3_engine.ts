import { streamFailure, streamFailureOf, type StreamFailure } from '../../../core/errors/stream_failure.ts'
import { mediaPaths, type MediaForm } from '../../../core/network/media_paths.ts'
import { NewestRun } from '../../../core/state/newest_run.ts'
import type { Remote } from '../../../platform/calls/peer.ts'
import type { MediaChange, MediaEvent, MediaService } from '../../../platform/contracts.ts'
import { LiveLag } from './live_lag.ts'
import { codecLabelFromMime, extraCodecs } from '../media_types.ts'
import { OpenStream } from './open_stream.ts'
import { PlaybackMeter } from './playback_meter.ts'
import { noTracks, type PlayerEngine, type TrackList, type TrackSelection } from '../player_engine.ts'
import { loadPlayback, noPlayback } from './source_playback.ts'
import { SubtitleDisplay } from './subtitle_display.ts'
import { VideoEngine } from './video_engine.ts'

const toleratedSecondsInVain = 4
const startSeconds = 3

/** Plays in a `<video>` what the host fetches and prepares. */
export class Media3Engine extends VideoEngine implements PlayerEngine {
  buffering = false

  readonly #media: Remote<MediaService>
  #bufferSeconds: number
  readonly #decodes: string[]
  readonly #port: Promise<number>
  readonly #lag = new LiveLag(this.video)
  readonly #meter = new PlaybackMeter(this.video)
  readonly #subtitles = new SubtitleDisplay(this.video)
  readonly #starts = new NewestRun()
  #stream: OpenStream | null = null
  #playback = noPlayback
  #timer: ReturnType<typeof setInterval> | undefined
  #wantsToPlay = false
  #wantsLowestRendition = false

  constructor(
    media: Remote<MediaService>,
    {
      bufferSeconds,
      hardwareDecoding,
      isSlowDevice,
    }: { bufferSeconds: number; hardwareDecoding: boolean; isSlowDevice: boolean },
  ) {
    super()
    this.#media = media
    this.#bufferSeconds = bufferSeconds
    // Chromium leaves these to the machine's own decoders; without them they go through ffmpeg.
    this.#decodes = hardwareDecoding ? extraCodecs() : []
    if (isSlowDevice) this.#decodes.push('video/avc;interlaced')
    this.#port = media.port()
    // For the first stream, which tells if that fails.
    loadPlayback('transportStream').catch(() => {})
    this.#listenToVideo()
  }

  async open(address: string, headers: Readonly<Record<string, string>>) {
    if (this.#stream) this.#leave(this.#stream)
    const stream = new OpenStream(address)
    this.#stream = stream
    this.#wantsToPlay = true
    this.#lag.startOver()
    this.buffering = true
    this.positionMs = this.durationMs = 0
    this.#timer = setInterval(() => this.#beat(stream), 1000)
    const { signal } = stream.stopping
    const request = { id: stream.id, address, headers, decodes: this.#decodes, bufferSeconds: this.#bufferSeconds }
    const hear = (event: MediaEvent) => {
      if (!signal.aborted) this.#hear(stream, event)
    }
    this.#media.open(request, hear, signal).catch((error: unknown) => this.#fail(stream, streamFailureOf(error)))
    // Only now: a slow television needs a while to end the last player.
    this.#stopPlayback()
    this.#subtitles.clear()
    this.trackChanges.emit(noTracks)
    // Most are transport streams: their player gets ready while the provider is asked.
    if (stream.isPrepared) this.#startSource(stream, 'transportStream')
  }

  async play() {
    this.#wantsToPlay = true
    this.#startPicture()
  }

  async pause() {
    this.#wantsToPlay = false
    this.#lag.accept()
    this.video.pause()
  }

  async seek(positionMs: number) {
    const stream = this.#stream
    if (!stream) return
    const seconds = positionMs / 1000
    const isTransportStream = stream.source?.form === 'transportStream'
    if (stream.source && !isTransportStream && !stream.isLoaded) stream.aimSeconds = seconds
    else if (stream.source && (!isTransportStream || isBuffered(this.video, seconds - stream.zeroSeconds))) {
      this.video.currentTime = seconds - stream.zeroSeconds
      this.#startPicture()
    } else if (this.durationMs > 0) await this.#change(stream, { atSeconds: seconds })
  }

  canSeekTo(positionMs: number) {
    const seconds = positionMs / 1000 - (this.#stream?.zeroSeconds ?? 0)
    return this.durationMs > 0 || isBuffered(this.video, seconds)
  }

  async setAudioTrack(trackId: string) {
    if (trackId === this.selection.audio || !this.#stream) return
    if (this.#playback.tracks.audio.some(({ id }) => id === trackId)) this.#playback.selectAudio(trackId)
    else await this.#change(this.#stream, { audio: trackId, atSeconds: this.positionMs / 1000 })
  }

  /** "no" switches them off. */
  async setSubtitleTrack(trackId: string) {
    const subtitle = trackId === 'no' ? null : trackId
    if (subtitle === this.selection.subtitle || !this.#stream) return
    if (this.#playback.tracks.subtitle.length > 0) this.#playback.selectSubtitle(subtitle)
    else await this.#change(this.#stream, { subtitle, atSeconds: this.positionMs / 1000 })
  }

  async setLowestRendition(lowest: boolean) {
    this.#wantsLowestRendition = lowest
    this.#playback.setLowestRendition(lowest)
  }

  /** From the next stream on. */
  async setBufferSeconds(seconds: number) {
    this.#bufferSeconds = seconds
  }

  override async dispose() {
    this.#close()
    await super.dispose()
  }

  /** Chromium pauses by itself what it can't decode. */
  override get paused() {
    return super.paused && !this.#stream?.stopping.signal.aborted
  }

  get tracks(): TrackList {
    if (!this.#stream) return noTracks
    const { audio, subtitle } = this.#playback.tracks
    const known = this.#stream.trackList
    return {
      audio: audio.length > 0 ? audio : known.audio,
      subtitle: subtitle.length > 0 ? subtitle : known.subtitle,
      video: known.video,
    }
  }

  get selection(): TrackSelection {
    const known = this.#stream?.selection
    const { audio, subtitle } = this.#playback.selection
    return {
      audio: audio ?? known?.audio ?? null,
      subtitle: subtitle ?? known?.subtitle ?? null,
      video: known?.video ?? null,
    }
  }

  #hear(stream: OpenStream, event: MediaEvent) {
    switch (event.type) {
      case 'source':
        // The host has found another way by itself. ffmpeg begins where it is told.
        if (stream.source && event.durationSeconds !== null && this.#placeIn(stream) > 0) {
          stream.nextChange = { atSeconds: this.#placeIn(stream) }
        }
        stream.source = event
        stream.clockSeconds = null
        stream.isLoaded = false
        if (stream.nextChange) {
          const change = stream.nextChange
          stream.nextChange = null
          stream.isPrepared = false
          this.#change(stream, change).catch((error: unknown) => this.#fail(stream, streamFailureOf(error)))
          return
        }
        if (event.durationSeconds !== null) this.setDuration(event.durationSeconds)
        if (stream.isPrepared && event.form === 'transportStream') this.#startPrepared(stream)
        else this.#startSource(stream, event.form)
        stream.isPrepared = false
        this.trackChanges.emit(this.tracks)
        return
      case 'tracks':
        stream.tracks = event.tracks
        this.trackChanges.emit(this.tracks)
        return
      case 'trackDropped': {
        const isVideo = event.kind === 'video'
        this.errors.emit(
          streamFailure(isVideo ? 'pictureLeftOut' : 'soundLeftOut', `No playable ${event.kind} track`, {
            formatMime: event.mime,
            formatSupport: 'unsupportedSubtype',
          }),
        )
        return
      }
      case 'start':
        stream.clockSeconds = event.seconds
        if (stream.source?.durationSeconds !== null) stream.zeroSeconds = event.seconds
        return
      case 'subtitle': {
        const start = stream.clockSeconds ?? 0
        this.#subtitles.add(event.fromSeconds - start, event.toSeconds - start, event.text)
        return
      }
      case 'ended':
        stream.isOver = true
        if (this.video.ended) this.#complete()
        return
      case 'failed':
        stream.failure = event.failure
        // What has begun plays to its end: the `<video>` tells when nothing more comes. For the rest of a file it asks again
        // by itself, also where a provider still counts the connection before a seek.
        if (!stream.source) this.#fail(stream, stream.failure)
    }
  }

  #startSource(stream: OpenStream, form: MediaForm) {
    this.#start(stream, form).catch((error: unknown) => this.#fail(stream, streamFailureOf(error)))
  }

  /** Its player may have been quicker than the host's word about it. */
  #startPrepared(stream: OpenStream) {
    this.#startPicture()
    if (stream.isEmpty) this.#failEmpty(stream)
    else this.#tellVideoError(stream)
  }

  async #start(stream: OpenStream, form: MediaForm) {
    const isNewest = this.#starts.start()
    const url = `http://${location.hostname}:${await this.#port}/${stream.id}/${mediaPaths[form]}`
    const play = await loadPlayback(form)
    if (!isNewest()) return
    const isTransportStream = form === 'transportStream'
    stream.startSeconds = isTransportStream ? 0 : (stream.aimSeconds ?? 0)
    this.#stopPlayback()
    this.#subtitles.clear()
    this.#playback = play(this.video, url, {
      bufferSeconds: this.#bufferSeconds,
      startSeconds: stream.startSeconds,
      // The browser knows a codec of the playlist not at all.
      failed: (failure) => (failure.kind === 'codec' ? this.#refuse(stream) : this.#fail(stream, failure)),
      endedEmpty: () => isNewest() && this.#failEmpty(stream),
      tracksChanged: () => this.trackChanges.emit(this.tracks),
    })
    this.#playback.setLowestRendition(this.#wantsLowestRendition)
    if (isTransportStream) this.#settle(stream, isNewest)
    else {
      stream.isLoaded = true
      stream.aimSeconds = null
      stream.zeroSeconds = 0
    }
    this.#startPicture()
  }

  /** A stream begins somewhat after zero, and one from the middle of a film up to some seconds early. */
  #settle(stream: OpenStream, isNewest: () => boolean) {
    if (!isNewest()) return
    const { buffered, currentTime, duration } = this.video
    const { aimSeconds, clockSeconds } = stream
    const isFound = buffered.length > 0 && (aimSeconds === null || clockSeconds !== null)
    // Without end until all has come.
    const isAll = Number.isFinite(duration)
    if (isAll && !isFound) return this.#failEmpty(stream)
    const lastSeconds = isAll ? buffered.end(buffered.length - 1) - 0.1 : Infinity
    const wanted = aimSeconds === null ? 0 : Math.min(aimSeconds - stream.zeroSeconds, lastSeconds)
    if (!isFound || buffered.end(0) <= wanted) {
      // A page that only its picture's own window shows has no frames.
      setTimeout(() => this.#settle(stream, isNewest), 10)
      return
    }
    const start = Math.max(wanted, buffered.start(0))
    if (currentTime < start) this.video.currentTime = start
    stream.aimSeconds = null
    this.#startPicture()
  }

  /** The host has it converted. */
  #refuse(stream: OpenStream) {
    stream.isRefused = true
    const change = { atSeconds: this.#placeIn(stream), isRefused: true }
    this.#stopPlayback()
    this.#change(stream, change).catch((error: unknown) => this.#fail(stream, streamFailureOf(error)))
  }

  /** Its player may not have begun yet. */
  #placeIn = ({ aimSeconds, zeroSeconds, startSeconds }: OpenStream) =>
    aimSeconds ?? zeroSeconds + Math.max(this.video.currentTime, startSeconds)

  #startPicture() {
    if (!this.#wantsToPlay || !this.#stream?.source || this.#stream.aimSeconds !== null) return
    const stream = this.#stream
    this.video.play().catch((error: DOMException) => {
      // All others come as events too, or mean that another source has taken this one's place.
      if (error.name === 'NotAllowedError') this.#fail(stream, streamFailureOf(error))
    })
  }

  async #change(stream: OpenStream, change: MediaChange) {
    if (!stream.source) {
      stream.nextChange = { ...stream.nextChange, ...change }
      return
    }
    const reported = this.#reportPlayed(stream)
    stream.source = null
    stream.isOver = false
    stream.failure = null
    stream.aimSeconds = this.durationMs > 0 ? change.atSeconds : null
    stream.zeroSeconds = change.atSeconds
    stream.clockSeconds = null
    this.buffering = true
    this.setPlaying(false)
    this.setPosition(change.atSeconds)
    await reported
    await this.#media.change(stream.id, change)
  }

  #listenToVideo() {
    const video = this.video
    const on = (type: keyof HTMLMediaElementEventMap, handle: (stream: OpenStream) => void) =>
      video.addEventListener(type, () => {
        if (this.#stream?.source && !this.#stream.stopping.signal.aborted) handle(this.#stream)
      })
    on('playing', (stream) => {
      if (stream.source!.form === 'file') stream.failure = null
      this.buffering = false
      this.setPlaying(true)
    })
    on('pause', () => this.setPlaying(false))
    on('waiting', () => {
      this.buffering = true
      this.setPlaying(false)
    })
    on('timeupdate', (stream) => {
      if (stream.aimSeconds === null) this.setPosition(stream.zeroSeconds + video.currentTime)
    })
    on('durationchange', (stream) => {
      if (stream.source!.form !== 'transportStream' && Number.isFinite(video.duration)) this.setDuration(video.duration)
    })
    on('ended', (stream) => {
      // Of a file or playlist nothing is missing then: their players ask again for what didn't come.
      if (stream.source!.form !== 'transportStream') this.#complete()
      else if (stream.failure) this.#fail(stream, stream.failure)
      else if (stream.isOver) this.#complete()
      else {
        // The codecs have changed: what follows needs a player of its own.
        stream.zeroSeconds += video.currentTime
        this.#startSource(stream, 'transportStream')
      }
    })
    on('error', (stream) => this.#tellVideoError(stream))
  }

  #tellVideoError(stream: OpenStream) {
    if (!this.video.error) return
    const { code, message } = this.video.error
    const isNetwork = code === MediaError.MEDIA_ERR_NETWORK
    const isUnknown = code === MediaError.MEDIA_ERR_SRC_NOT_SUPPORTED
    const error = streamFailure(isNetwork ? 'network' : isUnknown ? 'codec' : 'decode', message)
    this.#fail(stream, (code !== MediaError.MEDIA_ERR_DECODE && stream.failure) || error)
  }

  /** Each second while a stream is open. */
  #beat(stream: OpenStream) {
    if (!stream.source) return
    stream.secondsInVain = stream.failure && this.buffering ? stream.secondsInVain + 1 : 0
    // It would go on for ever, and never say why.
    if (stream.source.form === 'file' && stream.secondsInVain > toleratedSecondsInVain) {
      this.#fail(stream, stream.failure!)
      return
    }
    this.#reportPlayed(stream).catch(() => {}) // the page notices by itself that the host is gone
    if (stream.source.form === 'transportStream' && stream.source.durationSeconds === null && this.playing)
      this.#lag.catchUp()
    const { audio, video } = this.selection
    const codecOf = (id: string | null) => codecLabelFromMime(stream.tracks.find((track) => track.id === id)?.mime)
    const kilobitsOf = (id: string | null) => (id !== null && stream.bitrates[id] ? stream.bitrates[id] / 1000 : null)
    this.stats.emit({
      ...this.#meter.read(),
      videoCodec: codecOf(video),
      audioCodec: codecOf(audio),
      videoBitrateKbps: kilobitsOf(video),
      audioBitrateKbps: kilobitsOf(audio),
      decoder: stream.clockSeconds === null ? 'Chromium' : 'ffmpeg, Chromium',
    })
  }

  async #reportPlayed(stream: OpenStream) {
    const aimed = stream.aimSeconds === null ? 0 : stream.aimSeconds - stream.zeroSeconds
    stream.bitrates = await this.#media.reportPlayed(stream.id, Math.max(this.video.currentTime, aimed))
  }

  #complete() {
    this.buffering = false
    this.setPlaying(false)
    this.completions.emit()
  }

  /** The last picture stays until the next `open`; the provider is left at once. */
  #fail(stream: OpenStream, failure: StreamFailure) {
    if (stream.stopping.signal.aborted) return
    // Its decoder can't begin with each picture that others begin with.
    const isStart = stream.source?.form === 'transportStream' && this.video.currentTime < startSeconds
    if (failure.kind === 'decode' && isStart && !stream.isRefused) return this.#refuse(stream)
    this.#leave(stream)
    this.video.pause()
    this.errors.emit(failure)
  }

  /** It is over before anything of it could be shown. */
  #failEmpty(stream: OpenStream) {
    stream.isEmpty = stream.isPrepared
    if (!stream.source) return // not known yet, or a change has ended it, and another one comes
    // The tracks have changed, and what follows needs a player of its own.
    if (!stream.failure && !stream.isOver) return this.#startSource(stream, 'transportStream')
    this.#fail(stream, stream.failure ?? streamFailure('ended', 'the stream ended before its first picture'))
  }

  #leave(stream: OpenStream) {
    stream.stopping.abort()
    this.#starts.cancel()
    clearInterval(this.#timer)
    this.buffering = false
    this.setPlaying(false)
  }

  #close() {
    if (this.#stream) this.#leave(this.#stream)
    this.#stream = null
    this.#stopPlayback()
    this.#subtitles.clear()
  }

  #stopPlayback() {
    const playback = this.#playback
    this.#playback = noPlayback
    playback.stop()
  }
}

function isBuffered({ buffered }: HTMLVideoElement, seconds: number): boolean {
  return Array.from({ length: buffered.length }).some(
    (_, i) => buffered.start(i) <= seconds && seconds < buffered.end(i),
  )
}
