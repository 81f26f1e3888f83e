import type { Stream } from './emitter.ts'

/** What plays a picture. Player, preview and probe know only this; the engines behind it are exchangeable. */
export interface PlayerEngine {
  /** Starts loading and playing; a failure throws. */
  open(address: string, headers: Readonly<Record<string, string>>): Promise<void>
  play(): Promise<void>
  pause(): Promise<void>
  seek(positionMs: number): Promise<void>
  setMuted(muted: boolean): Promise<void>
  setAudioTrack(trackId: string): Promise<void>
  setSubtitleTrack(trackId: string): Promise<void>
  /** Pins adaptive streams to their lowest bit rate. */
  setLowestRendition(lowest: boolean): Promise<void>
  /** Somebody looks at the statistics: the engine may then collect all of them. */
  setStatsEnabled(enabled: boolean): void
  /** These three answer false where the engine can't do it, and never throw. */
  setBufferBytes(bytes: number): Promise<boolean>
  applyLiveOpenTuning(): Promise<boolean>
  restoreDefaultOpenTuning(): Promise<boolean>
  /** The picture as it is now, for the moment in which another engine takes over. None when there is none. */
  captureFrame(): Promise<ImageBitmap | null>
  dispose(): Promise<void>

  readonly playing: boolean
  readonly buffering: boolean
  readonly positionMs: number
  readonly durationMs: number
  readonly tracks: TrackList
  /** Ids of the tracks that play. */
  readonly selection: TrackSelection
  /** Puts the picture into this element, or takes it out again. It plays on while it moves. */
  showIn(parent: HTMLElement | null): void
  setFit(fit: PictureFit): void

  readonly errors: Stream<EngineError>
  readonly positionChanges: Stream<number>
  readonly durationChanges: Stream<number>
  readonly playingChanges: Stream<boolean>
  readonly completions: Stream<void>
  readonly trackChanges: Stream<TrackList>
  readonly stats: Stream<PlaybackStats>
}

export type PictureFit = 'contain' | 'cover' | 'fill' | 'scaleDown'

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

export type ErrorKind =
  | 'generic'
  | 'streamStall'
  | 'connectionFailure'
  | 'pictureFrozen'
  | 'audioUnsupported'
  | 'authFailure'
  | 'codecUnsupported'
  | 'concurrentLimit'
  | 'refused'

export type FormatSupport =
  | 'handled'
  | 'exceedsCapabilities'
  | 'unsupportedSubtype'
  | 'unsupportedType'
  | 'drm'
  | 'unknown'

export interface EngineError {
  readonly message: string
  readonly kind: ErrorKind | null
  readonly code: number | null
  readonly httpStatus: number | null
  readonly formatMime: string | null
  readonly formatWidth: number | null
  readonly formatHeight: number | null
  readonly formatSupport: FormatSupport
  /** A decoder hiccup that is worth one silent try more. */
  readonly transient: boolean
  /** The provider says that the item is no longer there. */
  readonly gone: boolean
  /** A track that this device can't play was left out; the rest plays. */
  readonly fromDroppedTrack: boolean
}

/** An error of which only the text is known. */
export function engineErrorOf(error: unknown): EngineError {
  return {
    message: error instanceof Error ? error.message : String(error),
    kind: null,
    code: null,
    httpStatus: null,
    formatMime: null,
    formatWidth: null,
    formatHeight: null,
    formatSupport: 'unknown',
    transient: false,
    gone: false,
    fromDroppedTrack: false,
  }
}
