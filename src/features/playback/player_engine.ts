import type { StreamFailure } from '../../core/errors/stream_failure.ts'
import type { Stream } from '../../core/state/emitter.ts'

/** What plays a picture. Player, preview and probe know only this; the engines behind it are exchangeable. */
export interface PlayerEngine {
  /**
   * Starts loading and playing; a failure throws. Of a stream without a length the user may have seen the beginning: an engine
   * that can leaves it out, and begins at that position.
   */
  open(address: string, headers: Readonly<Record<string, string>>, seenMs?: number): Promise<void>
  play(): Promise<void>
  pause(): Promise<void>
  seek(positionMs: number): Promise<void>
  /** What has no length can only go where it still has, or already has, the stream. */
  canSeekTo(positionMs: number): boolean
  /** From 0, which is silent, to 1. */
  setVolume(level: number): Promise<void>
  setAudioTrack(trackId: string): Promise<void>
  setSubtitleTrack(trackId: string): Promise<void>
  /** Pins adaptive streams to their lowest bit rate. */
  setLowestRendition(lowest: boolean): Promise<void>
  /** Somebody looks at the statistics: the engine may then collect all of them. */
  setStatsEnabled(enabled: boolean): void
  /** How much it keeps of a stream in advance. */
  setBufferSeconds(seconds: number): Promise<void>
  /** These two answer false where the engine can't do it, and never throw. */
  applyLiveOpenTuning(): Promise<boolean>
  restoreDefaultOpenTuning(): Promise<boolean>
  /** The picture as it is now, for the moment in which another engine takes over. None when there is none. */
  captureFrame(): Promise<ImageBitmap | null>
  /** Shows the picture in a window of its own, above all others. Fails unless a key or a tap has just asked for it. */
  enterPictureInPicture(): Promise<void>
  dispose(): Promise<void>

  readonly playing: boolean
  /** By whomever: the browser has buttons for it too. */
  readonly paused: boolean
  readonly buffering: boolean
  readonly positionMs: number
  readonly durationMs: number
  /** What plays has no picture: radio. */
  readonly isSoundOnly: boolean
  readonly tracks: TrackList
  /** Ids of the tracks that play. */
  readonly selection: TrackSelection
  /** Puts the picture into this element. It plays on while it moves. */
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

/** How the picture fills its place, by the texts that stand in the settings; in the order in which a key changes them. */
export const aspectModes = ['fit', 'fill', '16x9', '4x3', 'stretch'] as const
export type AspectMode = (typeof aspectModes)[number]

export const playerBackends = ['libmpv', 'media3', 'platformPlayer'] as const
export type PlayerBackend = (typeof playerBackends)[number]

/** What an engine is built for. */
export type EngineProfile = 'fullScreen' | 'lean' | 'probe'

export interface Track {
  /** Never empty. */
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
  /** How many there are is all that anybody asks. */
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
  /** Only engines that count them; a picture that stands still shows by them. */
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
