import type { StreamFailure } from '../../core/errors/stream_failure.ts'
import type { Stream } from '../../core/state/emitter.ts'

/**
 * Plays a stream. The player, the preview and the stream test use an engine only through this interface, so that one
 * engine can replace another.
 */
export interface PlayerEngine {
  /**
   * Starts loading and playing. Throws if that fails. `seenMs` says how much the user has already seen of a stream
   * without a length: the engine may leave that part out and begin behind it.
   */
  open(address: string, headers: Readonly<Record<string, string>>, seenMs?: number): Promise<void>
  play(): Promise<void>
  pause(): Promise<void>
  seek(positionMs: number): Promise<void>
  /** Whether `seek` can reach this position. In a stream without a length, that is only the part that is buffered. */
  canSeekTo(positionMs: number): boolean
  /** From 0, which is silent, to 1. */
  setVolume(level: number): Promise<void>
  setAudioTrack(trackId: string): Promise<void>
  setSubtitleTrack(trackId: string): Promise<void>
  /** Limits adaptive streams to their lowest bit rate, or lifts that limit. */
  setLowestRendition(lowest: boolean): Promise<void>
  /** Tells the engine whether anybody looks at the statistics. If not, it needn't collect all of them. */
  setStatsEnabled(enabled: boolean): void
  /** Sets how much of a stream is loaded in advance. */
  setBufferSeconds(seconds: number): Promise<void>
  /** Makes live HLS lists start sooner. False if the engine can't do that; never throws. */
  applyLiveOpenTuning(): Promise<boolean>
  /** Undoes `applyLiveOpenTuning`. False if there was nothing to undo; never throws. */
  restoreDefaultOpenTuning(): Promise<boolean>
  /**
   * The picture as it is now, or null if there is none. It stays on the screen while another player has the connection.
   */
  captureFrame(): Promise<ImageBitmap | null>
  /** Shows the picture in a window of its own, above all others. Fails unless a key or a tap has just asked for it. */
  enterPictureInPicture(): Promise<void>
  dispose(): Promise<void>

  readonly playing: boolean
  /** Whether playback is paused, by the program or with a button of the browser's. */
  readonly paused: boolean
  readonly buffering: boolean
  readonly positionMs: number
  readonly durationMs: number
  /** Whether what plays has no picture, like radio. */
  readonly isSoundOnly: boolean
  readonly tracks: TrackList
  /** Ids of the tracks that play. */
  readonly selection: TrackSelection
  /** Moves the picture into this element, where it plays on without a break. */
  showIn(place: HTMLElement): void
  setAspect(mode: AspectMode): void

  readonly errors: Stream<StreamFailure>
  readonly positionChanges: Stream<number>
  readonly durationChanges: Stream<number>
  readonly playingChanges: Stream<boolean>
  readonly soundOnlyChanges: Stream<boolean>
  readonly completions: Stream<void>
  readonly trackChanges: Stream<TrackList>
  readonly stats: Stream<PlaybackStats>
  readonly pictureInPictureChanges: Stream<boolean>
}

/** How the picture fills its element. The settings store these texts, and the user steps through them in this order. */
export const aspectModes = ['fit', 'fill', '16x9', '4x3', 'stretch'] as const
export type AspectMode = (typeof aspectModes)[number]

export const playerBackends = ['libmpv', 'media3', 'platformPlayer'] as const
export type PlayerBackend = (typeof playerBackends)[number]

/** What an engine is built for: the player (`fullScreen`), the preview (`lean`) or the stream test (`probe`). */
export type EngineProfile = 'fullScreen' | 'lean' | 'probe'

export interface Track {
  /** The engine's id for the track, which is never an empty text. */
  readonly id: string
  readonly title: string | null
  readonly language: string | null
  /** A short label, such as "aac". */
  readonly codec: string | null
}

export interface AudioTrack extends Track {
  readonly bitrate: number | null
}

export interface TrackList {
  readonly audio: readonly AudioTrack[]
  readonly subtitle: readonly Track[]
  /** Only the number of video tracks is ever used. */
  readonly video: readonly object[]
}

export const noTracks: TrackList = { audio: [], subtitle: [], video: [] }

export interface TrackSelection {
  readonly audio: string | null
  readonly subtitle: string | null
  readonly video: string | null
}

export interface PlaybackStats {
  readonly width: number | null
  readonly height: number | null
  readonly videoCodec: string | null
  readonly audioCodec: string | null
  readonly videoBitrateKbps: number | null
  readonly audioBitrateKbps: number | null
  readonly droppedFrames: number | null
  readonly framesPerSecond: number | null
  readonly decoder: string | null
  /** How many frames have been shown, which tells whether the picture moves. Null if the engine doesn't count them. */
  readonly renderedFrames: number | null
  readonly renderedAudioFrames: number | null
}

export const noStats: PlaybackStats = {
  width: null,
  height: null,
  videoCodec: null,
  audioCodec: null,
  videoBitrateKbps: null,
  audioBitrateKbps: null,
  droppedFrames: null,
  framesPerSecond: null,
  decoder: null,
  renderedFrames: null,
  renderedAudioFrames: null,
}
