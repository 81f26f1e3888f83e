import type { MediaEvent, MediaTrack } from '../../../platform/contracts.ts'
import { codecLabelFromMime } from '../media_types.ts'
import type { TrackList, TrackSelection } from '../player_engine.ts'
import { askedStream, type StreamState } from './stream_phases.ts'

/** One `open` of the media engine, and what the host has told about it. */
export class OpenStream {
  readonly id = crypto.randomUUID()
  readonly stopping = new AbortController()
  state: StreamState
  tracks: readonly MediaTrack[] = []
  bitrates: Readonly<Record<string, number>> = {}
  /** The source that the host named last. It stays set while the host prepares another. */
  source: Extract<MediaEvent, { type: 'source' }> | null = null
  /** Resolves once the host has been told the user's last choice of position or track. */
  hostKnows: Promise<void> = Promise.resolve()

  constructor(address: string) {
    this.state = askedStream(address)
  }

  get trackList(): TrackList {
    return {
      audio: this.#ofKind('audio').map((track) => ({ ...track, bitrate: this.bitrates[track.id] ?? null })),
      subtitle: this.#ofKind('subtitle'),
      video: this.#ofKind('video'),
    }
  }

  /** The tracks that the user has chosen, even before they play. */
  get selection(): TrackSelection {
    const { state } = this
    const change = state.phase === 'changing' ? state.change : null
    const wanted = 'wanted' in state ? state.wanted : null
    const { audio, subtitle } = { audio: null, subtitle: null, ...this.source, ...change, ...wanted }
    const firstOf = (kind: MediaTrack['kind']) => this.tracks.find((track) => track.kind === kind)?.id ?? null
    return { audio: audio ?? firstOf('audio'), subtitle, video: firstOf('video') }
  }

  #ofKind(wanted: MediaTrack['kind']) {
    return this.tracks
      .filter(({ kind }) => kind === wanted)
      .map(({ id, title, language, mime }) => ({ id, title, language, codec: codecLabelFromMime(mime) }))
  }
}
