import { mediaError } from '../media_types.ts'
import { placeMpegSound } from './mpeg_sound.ts'
import type { PlaybackOptions } from './source_playback.ts'

type Mpegts = (typeof import('mpegts.js', { with: { 'resolution-mode': 'require' } }))['default']

/** The page starts without the library, which comes with the first engine. */
export async function loadMpegts(): Promise<Mpegts> {
  // The module itself is what its types call its default.
  const { default: library } = await import('mpegts.js')
  return library as unknown as Mpegts
}

/** Plays a transport stream of the host. Gives the way to stop. */
export function playTransportStream(
  mpegts: Mpegts,
  video: HTMLVideoElement,
  url: string,
  { failed, endedEmpty }: Pick<PlaybackOptions, 'failed' | 'endedEmpty'>,
): () => void {
  mpegts.LoggingControl.enableAll = false
  // The library works in a worker, which knows no relative addresses.
  const player = mpegts.createPlayer(
    { type: 'mpegts', isLive: true, cors: true, withCredentials: true, url },
    {
      enableWorker: true,
      enableStashBuffer: false,
      deferLoadAfterSourceOpen: false,
      autoCleanupSourceBuffer: true,
      autoCleanupMaxBackwardDuration: 30,
      autoCleanupMinBackwardDuration: 10,
    },
  )
  player.on('error', (type: string, detail: string, info: { msg?: string } | undefined) => {
    // The host tells itself why a stream breaks off.
    if (type === 'MediaError') failed(mediaError('decode', `${detail}: ${info?.msg ?? ''}`))
  })
  // The `<video>` would tell of an unknown codec then, or of nothing at all.
  let hasTracks = false
  player.on(mpegts.Events.MEDIA_INFO, () => (hasTracks = true))
  // It tells nothing of sound alone.
  player.on(mpegts.Events.LOADING_COMPLETE, () => hasTracks || video.readyState > 0 || endedEmpty())
  player.attachMediaElement(video)
  player.load()
  mend(player)
  return () => player.destroy()
}

interface Segment {
  data: ArrayBuffer
  /** In milliseconds. None with the head of a track. */
  info?: { readonly beginDts: number }
  timestampOffset?: number
}

interface Internals {
  readonly _transmuxer?: { readonly _worker?: { readonly objectURL?: string } }
  readonly _mse_controller?: {
    readonly _mimeTypes: { readonly audio: string | null }
    readonly _sourceBuffers: { readonly audio: SourceBuffer | null }
    readonly _pendingSegments: { readonly audio: Segment[] }
    appendMediaSegment(segment: object): void
    _doAppendSegments(): void
  }
}

/** Three faults of the library. */
function mend(player: object) {
  const { _transmuxer: transmuxer, _mse_controller: buffers } =
    (player as { readonly _player_engine?: Internals })._player_engine ?? {}
  // It makes an address for each worker and never gives it back: a quarter of a megabyte each time.
  const address = transmuxer?._worker?.objectURL
  if (address) URL.revokeObjectURL(address)
  if (!buffers) return
  // What its worker still sends when the picture has failed would be an error that nobody can catch.
  const append = buffers.appendMediaSegment
  buffers.appendMediaSegment = (segment) => {
    try {
      append.call(buffers, segment)
    } catch {
      // The `<video>` tells what has failed.
    }
  }
  // It places MPEG sound once, to a tenth of a second, and forgets what is lost later.
  const placed = new WeakSet<Segment>()
  const appendNext = buffers._doAppendSegments
  buffers._doAppendSegments = () => {
    const buffer = buffers._sourceBuffers.audio
    const [next] = buffers._pendingSegments.audio
    if (buffers._mimeTypes.audio === 'audio/mpeg' && buffer && !buffer.updating && next?.info && !placed.has(next)) {
      next.data = placeMpegSound(buffer, new Uint8Array(next.data), next.info.beginDts / 1000).buffer
      delete next.timestampOffset
      placed.add(next) // a full buffer takes it later, as it is now
    }
    appendNext.call(buffers)
  }
}
