import type { StreamFailure } from '../../../core/errors/stream_failure.ts'
import type { MediaChange, MediaEvent, MediaTrack } from '../../../platform/contracts.ts'
import { codecLabelFromMime } from '../media_types.ts'
import type { TrackList, TrackSelection } from '../player_engine.ts'

/** One `open` of the media engine, and what the host has told about it. */
export class OpenStream {
  readonly id = crypto.randomUUID()
  readonly stopping = new AbortController()
  /** None while the host prepares the first one, or another. */
  source: Extract<MediaEvent, { type: 'source' }> | null = null
  /** Its player waits for the host's answer. */
  isPrepared: boolean
  /** That player has already come to the end, and found nothing to play. */
  isEmpty = false
  /** The player of a film or playlist is there, and can be told to go elsewhere. */
  isLoaded = false
  /** Wanted while the host was still busy with another change. */
  nextChange: MediaChange | null = null
  tracks: readonly MediaTrack[] = []
  bitrates: Readonly<Record<string, number>> = {}
  /** The position at the zero of the `<video>`'s clock. */
  zeroSeconds = 0
  /** What the stream's own clock shows there; only known of what went through ffmpeg. */
  clockSeconds: number | null = null
  /** The picture waits until it can begin here. */
  aimSeconds: number | null = null
  /** Where the player of a film or playlist was told to begin. */
  startSeconds = 0
  isOver = false
  /** The browser couldn't decode it. */
  isRefused = false
  /** What came before it plays first. */
  failure: StreamFailure | null = null
  /** How long a file's player has been asking in vain. */
  secondsInVain = 0

  constructor(address: string) {
    // By its name: any but ".ts" is something else.
    this.isPrepared = !/\.(?!ts$)\w+$/i.test(URL.parse(address)?.pathname ?? '')
  }

  get trackList(): TrackList {
    return {
      audio: this.#ofKind('audio').map((track) => ({ ...track, bitrate: this.bitrates[track.id] ?? null })),
      subtitle: this.#ofKind('subtitle'),
      video: this.#ofKind('video'),
    }
  }

  get selection(): TrackSelection {
    const firstOf = (wanted: MediaTrack['kind']) => this.tracks.find(({ kind }) => kind === wanted)?.id ?? null
    return {
      audio: this.source?.audio ?? firstOf('audio'),
      subtitle: this.source?.subtitle ?? null,
      video: firstOf('video'),
    }
  }

  #ofKind(wanted: MediaTrack['kind']) {
    return this.tracks
      .filter(({ kind }) => kind === wanted)
      .map(({ id, title, language, mime }) => ({ id, title, language, codec: codecLabelFromMime(mime) }))
  }
}
