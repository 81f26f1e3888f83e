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
import { clocksOf, hasSource, nextStream, type Place, type StreamEvent, type StreamState } from './stream_phases.ts'
import { SubtitleDisplay } from './subtitle_display.ts'
import { VideoEngine } from './video_engine.ts'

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
    // Chromium leaves these codecs to the machine's own decoders. If the user has switched those off, ffmpeg decodes.
    this.#decodes = hardwareDecoding ? extraCodecs() : []
    if (isSlowDevice) this.#decodes.push('video/avc;interlaced')
    this.#port = media.port()
    // Loads the player for transport streams in advance. If that fails, the first stream reports it.
    loadPlayback('transportStream').catch(() => {})
    this.#listenToVideo()
  }

  async open(address: string, headers: Readonly<Record<string, string>>, seenMs = 0) {
    if (this.#stream) this.#leave(this.#stream)
    const stream = new OpenStream(address)
    this.#stream = stream
    this.#wantsToPlay = true
    this.#lag.startOver()
    this.buffering = true
    this.positionMs = this.durationMs = 0
    this.#timer = setInterval(() => this.#beat(stream), 1000)
    const { signal } = stream.stopping
    const buffering = { bufferSeconds: this.#bufferSeconds, seenSeconds: seenMs / 1000 }
    const request = { id: stream.id, address, headers, decodes: this.#decodes, ...buffering }
    const hear = (event: MediaEvent) => {
      if (!signal.aborted) this.#hear(stream, event)
    }
    this.#media.open(request, hear, signal).catch(this.#failing(stream))
    // Stops the previous player only after the provider was asked, since stopping takes a while on a slow television.
    this.#stopPlayback()
    this.trackChanges.emit(noTracks)
    if (stream.state.player > 0) this.#startPlayer(stream)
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
    const { state } = stream
    if (this.#isOutOfReach(positionMs)) throw new Error('the provider sends this film from its beginning alone')
    const seconds = positionMs / 1000
    const ownSeconds = seconds - clocksOf(state).zeroSeconds
    const isTransportStream = hasSource(state) && state.source.form === 'transportStream'
    if (state.phase === 'starting' && !isTransportStream) this.#happened(stream, { what: 'aimed', seconds })
    else if (hasSource(state) && (!isTransportStream || isBuffered(this.video, ownSeconds))) {
      this.video.currentTime = ownSeconds
      this.#startPicture()
    } else if (this.durationMs > 0) await this.#want(stream, { atSeconds: seconds })
  }

  canSeekTo(positionMs: number) {
    const seconds = positionMs / 1000 - (this.#stream ? clocksOf(this.#stream.state).zeroSeconds : 0)
    return (this.durationMs > 0 && !this.#isOutOfReach(positionMs)) || isBuffered(this.video, seconds)
  }

  #isOutOfReach(positionMs: number): boolean {
    const state = this.#stream?.state
    if (!state || !hasSource(state)) return false
    const { form, reachableSeconds = Infinity } = state.source
    const seconds = positionMs / 1000
    if (isBuffered(this.video, seconds - state.zeroSeconds)) return false
    return seconds > (form === 'file' && reachableSeconds < Infinity ? 0 : reachableSeconds)
  }

  async setAudioTrack(trackId: string) {
    if (trackId === this.selection.audio || !this.#stream) return
    if (this.#playback.tracks.audio.some(({ id }) => id === trackId)) this.#playback.selectAudio(trackId)
    else await this.#want(this.#stream, { audio: trackId, atSeconds: this.positionMs / 1000 })
  }

  /** The id "no" switches subtitles off. */
  async setSubtitleTrack(trackId: string) {
    const subtitle = trackId === 'no' ? null : trackId
    if (subtitle === this.selection.subtitle || !this.#stream) return
    if (this.#playback.tracks.subtitle.length > 0) this.#playback.selectSubtitle(subtitle)
    else await this.#want(this.#stream, { subtitle, atSeconds: this.positionMs / 1000 })
  }

  async setLowestRendition(lowest: boolean) {
    this.#wantsLowestRendition = lowest
    this.#playback.setLowestRendition(lowest)
  }

  /** Sets how much the next streams load in advance. The present stream keeps its buffer. */
  async setBufferSeconds(seconds: number) {
    this.#bufferSeconds = seconds
  }

  override async dispose() {
    if (this.#stream) this.#leave(this.#stream)
    this.#stream = null
    this.#stopPlayback()
    await super.dispose()
  }

  /** A stream that has failed doesn't count as paused, though Chromium pauses what it can't decode. */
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
        if (stream.state.phase === 'asked') this.positionMs = (event.leftOutSeconds ?? 0) * 1000
        stream.source = event
        this.#happened(stream, { what: 'found', source: event, at: this.#placeIn(stream) })
        if (!hasSource(stream.state)) return
        if (event.durationSeconds !== null) this.setDuration(event.durationSeconds)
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
        this.#happened(stream, { what: 'clocked', seconds: event.seconds })
        return
      case 'subtitle': {
        const start = clocksOf(stream.state).clockSeconds ?? 0
        this.#subtitles.add(event.fromSeconds - start, event.toSeconds - start, event.text)
        return
      }
      case 'ended':
        this.#happened(stream, { what: 'allSent' })
        if (this.video.ended) this.#happened(stream, { what: 'ranOut', at: this.#placeIn(stream) })
        return
      case 'failed':
        this.#happened(stream, { what: 'broke', failure: event.failure })
    }
  }

  /** Takes the stream to its next state, by the rules of `nextStream`, and does what that state needs. */
  #happened(stream: OpenStream, event: StreamEvent) {
    if (stream.stopping.signal.aborted) return
    const before = stream.state
    const state = nextStream(before, event)
    stream.state = state
    if (state.phase === 'failed') this.#end(stream, state.failure)
    else if (state.phase === 'changing') {
      if (before.phase !== 'changing' || before.change !== state.change) this.#change(stream, state.change, before)
    } else if (state.player !== before.player) this.#startPlayer(stream)
    else if (state.phase === 'over' && before.phase !== 'over') this.#complete()
    else if (hasSource(state) && before.phase === 'asked') this.#startPicture()
  }

  readonly #failing = (stream: OpenStream) => (error: unknown) =>
    this.#happened(stream, { what: 'failed', failure: streamFailureOf(error) })

  #placeIn(stream: OpenStream): Place {
    const { currentTime: playedSeconds } = this.video
    const { aimSeconds, zeroSeconds, startSeconds } = clocksOf(stream.state)
    // Until the player has begun, `currentTime` is 0, even if it is to begin at another position.
    const seconds = aimSeconds ?? zeroSeconds + Math.max(playedSeconds, startSeconds)
    return { playedSeconds, seconds, isFilm: this.durationMs > 0 }
  }

  #startPlayer(stream: OpenStream) {
    const form = hasSource(stream.state) ? stream.state.source.form : 'transportStream'
    this.#start(stream, form).catch(this.#failing(stream))
  }

  async #start(stream: OpenStream, form: MediaForm) {
    const isNewest = this.#starts.start()
    const url = `http://${location.hostname}:${await this.#port}/${stream.id}/${mediaPaths[form]}`
    const play = await loadPlayback(form)
    if (!isNewest()) return
    const isTransportStream = form === 'transportStream'
    this.#stopPlayback()
    this.#playback = play(this.video, url, {
      bufferSeconds: this.#bufferSeconds,
      startSeconds: isTransportStream ? 0 : (clocksOf(stream.state).aimSeconds ?? 0),
      // Waits a moment, since a failure may stop the player, whose library must first finish its present step.
      failed: (failure) => queueMicrotask(() => isNewest() && this.#playerFailed(stream, failure)),
      endedEmpty: () => isNewest() && this.#happened(stream, { what: 'foundNothing' }),
      tracksChanged: () => this.trackChanges.emit(this.tracks),
    })
    this.#playback.setLowestRendition(this.#wantsLowestRendition)
    if (isTransportStream) this.#settle(stream, isNewest)
    else this.#happened(stream, { what: 'placed' })
    this.#startPicture()
  }

  #playerFailed(stream: OpenStream, failure: StreamFailure) {
    const at = this.#placeIn(stream)
    // The browser doesn't know a codec that the HLS list names, so the host has to convert the stream.
    const isRefused = failure.kind === 'codec'
    this.#happened(stream, isRefused ? { what: 'refused', at } : { what: 'playerFailed', failure, at })
  }

  /**
   * Waits until the start position is buffered, and seeks there. The buffer itself may begin slightly after 0, or in
   * the middle of a film some seconds before the wanted position.
   */
  #settle(stream: OpenStream, isNewest: () => boolean) {
    if (!isNewest()) return
    const { buffered, currentTime, duration } = this.video
    const { aimSeconds, clockSeconds, zeroSeconds } = clocksOf(stream.state)
    const isFound = buffered.length > 0 && (aimSeconds === null || clockSeconds !== null)
    // The duration is infinite until the whole stream has come.
    const isAll = Number.isFinite(duration)
    if (isAll && !isFound) return this.#happened(stream, { what: 'foundNothing' })
    const lastSeconds = isAll ? buffered.end(buffered.length - 1) - 0.1 : Infinity
    const wanted = aimSeconds === null ? 0 : Math.min(aimSeconds - zeroSeconds, lastSeconds)
    if (!isFound || buffered.end(0) <= wanted) {
      // Uses a timer, since a hidden page gets no animation frames, though its film may still show in
      // picture-in-picture.
      setTimeout(() => this.#settle(stream, isNewest), 10)
      return
    }
    const start = Math.max(wanted, buffered.start(0))
    if (currentTime < start) this.video.currentTime = start
    this.#happened(stream, { what: 'placed' })
    this.#startPicture()
  }

  #startPicture() {
    const stream = this.#stream
    if (!this.#wantsToPlay || !stream || !hasSource(stream.state) || stream.state.aimSeconds !== null) return
    this.video.play().catch((error: DOMException) => {
      // Other errors are also reported by an event, or only mean that another source has replaced this one.
      if (error.name === 'NotAllowedError') this.playSilenced().catch(this.#failing(stream))
    })
  }

  /** Asks the host for another position or track. Resolves once the host has been told. */
  async #want(stream: OpenStream, change: MediaChange) {
    this.#happened(stream, { what: 'wanted', change, at: this.#placeIn(stream) })
    await stream.hostKnows
  }

  #change(stream: OpenStream, change: MediaChange, before: StreamState) {
    // If the browser can't decode the stream, its player has nothing more to show.
    if (change.isRefused) this.#stopPlayback()
    this.buffering = true
    this.setPlaying(false)
    this.setPosition(change.atSeconds)
    stream.hostKnows = this.#reportPlayed(stream, before)
      .then(() => this.#media.change(stream.id, change))
      .catch(this.#failing(stream))
  }

  #listenToVideo() {
    const video = this.video
    const on = (type: keyof HTMLMediaElementEventMap, handle: (stream: OpenStream, form: MediaForm) => void) =>
      video.addEventListener(type, () => {
        const stream = this.#stream
        if (stream && hasSource(stream.state)) handle(stream, stream.state.source.form)
      })
    on('playing', (stream) => {
      this.#happened(stream, { what: 'played' })
      this.buffering = false
      this.setPlaying(true)
    })
    on('pause', () => this.setPlaying(false))
    on('waiting', () => {
      this.buffering = true
      this.setPlaying(false)
    })
    on('timeupdate', (stream) => {
      const { aimSeconds, zeroSeconds } = clocksOf(stream.state)
      if (aimSeconds === null) this.setPosition(zeroSeconds + video.currentTime)
    })
    on('durationchange', (_, form) => {
      if (form !== 'transportStream' && Number.isFinite(video.duration)) this.setDuration(video.duration)
    })
    on('ended', (stream) => this.#happened(stream, { what: 'ranOut', at: this.#placeIn(stream) }))
    video.addEventListener('error', () => {
      if (!this.#stream || !video.error) return
      const { code, message } = video.error
      const isNetwork = code === MediaError.MEDIA_ERR_NETWORK
      const isUnknown = code === MediaError.MEDIA_ERR_SRC_NOT_SUPPORTED
      const failure = streamFailure(isNetwork ? 'network' : isUnknown ? 'codec' : 'decode', message)
      this.#happened(this.#stream, { what: 'playerFailed', failure, at: this.#placeIn(this.#stream) })
    })
  }

  /** Runs every second while a stream is open. */
  #beat(stream: OpenStream) {
    this.#happened(stream, { what: 'waited', isInVain: this.buffering })
    const { state } = stream
    if (!hasSource(state)) return
    this.#reportPlayed(stream, state).catch(() => {}) // the page notices by itself that the host is gone
    const { form, durationSeconds, reachableSeconds } = state.source
    const isLive = form === 'transportStream' && durationSeconds === null && reachableSeconds === undefined
    if (isLive && this.playing) this.#lag.catchUp()
    const { audio, video } = this.selection
    const codecOf = (id: string | null) => codecLabelFromMime(stream.tracks.find((track) => track.id === id)?.mime)
    const kilobitsOf = (id: string | null) => (id !== null && stream.bitrates[id] ? stream.bitrates[id] / 1000 : null)
    this.stats.emit({
      ...this.#meter.read(),
      videoCodec: codecOf(video),
      audioCodec: codecOf(audio),
      videoBitrateKbps: kilobitsOf(video),
      audioBitrateKbps: kilobitsOf(audio),
      decoder: state.clockSeconds === null ? 'Chromium' : 'ffmpeg, Chromium',
    })
  }

  async #reportPlayed(stream: OpenStream, state: StreamState) {
    const { aimSeconds, zeroSeconds } = clocksOf(state)
    const aimed = aimSeconds === null ? 0 : aimSeconds - zeroSeconds
    stream.bitrates = await this.#media.reportPlayed(stream.id, Math.max(this.video.currentTime, aimed))
  }

  #complete() {
    this.buffering = false
    this.setPlaying(false)
    this.completions.emit()
  }

  /** Ends a stream that has failed, and its connection. The last picture stays until the next `open`. */
  #end(stream: OpenStream, failure: StreamFailure) {
    this.#leave(stream)
    this.video.pause()
    this.errors.emit(failure)
  }

  #leave(stream: OpenStream) {
    stream.stopping.abort()
    this.#starts.cancel()
    clearInterval(this.#timer)
    this.buffering = false
    this.setPlaying(false)
  }

  #stopPlayback() {
    // Chromium would go on drawing a subtitle that is removed only after the video.
    this.#subtitles.clear()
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
