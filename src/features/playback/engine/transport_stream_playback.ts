import { mediaError } from '../media_types.ts'
import { passHoles } from './holes.ts'
import { mendMpegts } from './mpegts_mends.ts'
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
  let isStopped = false
  player.on('error', (type: string, detail: string, info: { msg?: string } | undefined) => {
    // The host tells itself why a stream breaks off.
    if (type !== 'MediaError') return
    // The library goes on with what it was about, and mustn't be stopped before.
    queueMicrotask(() => isStopped || failed(mediaError('decode', `${detail}: ${info?.msg ?? ''}`)))
  })
  // The `<video>` would tell of an unknown codec then, or of nothing at all.
  let hasTracks = false
  player.on(mpegts.Events.MEDIA_INFO, () => (hasTracks = true))
  // It tells nothing of sound alone.
  player.on(mpegts.Events.LOADING_COMPLETE, () => hasTracks || video.readyState > 0 || endedEmpty())
  player.attachMediaElement(video)
  player.load()
  mendMpegts(player)
  const stopLooking = passHoles(video)
  return () => {
    isStopped = true
    stopLooking()
    player.destroy()
  }
}
