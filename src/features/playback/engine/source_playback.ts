import type { StreamFailure } from '../../../core/errors/stream_failure.ts'
import type { MediaForm } from '../../../core/network/media_paths.ts'
import type { TrackList, TrackSelection } from '../player_engine.ts'

/** The player of one source, which it gets from the host and shows in a `<video>`. */
export interface SourcePlayback {
  /** Only the tracks that the source itself names, as HLS lists do. The host tells all others. */
  readonly tracks: Pick<TrackList, 'audio' | 'subtitle'>
  readonly selection: Pick<TrackSelection, 'audio' | 'subtitle'>
  selectAudio(id: string): void
  selectSubtitle(id: string | null): void
  setLowestRendition(lowest: boolean): void
  stop(): void
}

export interface PlaybackOptions {
  readonly bufferSeconds: number
  /** Where a film or HLS list is to begin. A transport stream ignores it. */
  readonly startSeconds: number
  readonly failed: (failure: StreamFailure) => void
  /** Called if the stream has ended before there was anything to play. */
  readonly endedEmpty: () => void
  readonly tracksChanged: () => void
}

type Play = (video: HTMLVideoElement, url: string, options: PlaybackOptions) => SourcePlayback

/** The loaded player for transport streams. Another `import` for each stream would take long on a slow television. */
let transportStreams: typeof import('./transport_stream_playback.ts') | undefined

/** Loads the player for this form of source. Its library is loaded only now, so that the page starts sooner. */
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
