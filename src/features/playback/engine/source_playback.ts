import type { StreamFailure } from '../../../core/errors/stream_failure.ts'
import type { MediaForm } from '../../../core/network/media_paths.ts'
import type { TrackList, TrackSelection } from '../player_engine.ts'

/** What plays a source of the host's in a `<video>`. */
export interface SourcePlayback {
  /** Tracks that the source itself names, as playlists do. Of all others the host knows. */
  readonly tracks: Pick<TrackList, 'audio' | 'subtitle'>
  readonly selection: Pick<TrackSelection, 'audio' | 'subtitle'>
  selectAudio(id: string): void
  selectSubtitle(id: string | null): void
  setLowestRendition(lowest: boolean): void
  stop(): void
}

export interface PlaybackOptions {
  readonly bufferSeconds: number
  /** Transport streams begin where they begin. */
  readonly startSeconds: number
  readonly failed: (failure: StreamFailure) => void
  /** The stream is over before there was anything to play. */
  readonly endedEmpty: () => void
  readonly tracksChanged: () => void
}

type Play = (video: HTMLVideoElement, url: string, options: PlaybackOptions) => SourcePlayback

/** The browser would look for it again with each stream, which takes long in a slow television. */
let transportStreams: typeof import('./transport_stream_playback.ts') | undefined

/** The libraries come when they are needed: the page starts without them. */
export async function loadPlayback(form: MediaForm): Promise<Play> {
  switch (form) {
    case 'transportStream': {
      transportStreams ??= await import('./transport_stream_playback.ts')
      const { playTransportStream, prepareWorker } = transportStreams
      prepareWorker()
      return (...source) => withoutTracks(playTransportStream(...source))
    }
    case 'hls': {
      const { HlsPlayback } = await import('./hls_playback.ts')
      return (...source) => new HlsPlayback(...source)
    }
    case 'file':
      return (...source) => withoutTracks(playFile(...source))
  }
}

function playFile(video: HTMLVideoElement, url: string, { startSeconds }: PlaybackOptions) {
  video.crossOrigin = 'use-credentials'
  video.src = url
  video.currentTime = startSeconds
  return () => {
    video.removeAttribute('src')
    video.load()
  }
}

const withoutTracks = (stop: () => void): SourcePlayback => ({
  tracks: { audio: [], subtitle: [] },
  selection: { audio: null, subtitle: null },
  selectAudio() {},
  selectSubtitle() {},
  setLowestRendition() {},
  stop,
})

export const noPlayback = withoutTracks(() => {})
