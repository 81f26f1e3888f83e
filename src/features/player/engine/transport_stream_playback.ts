import { mediaError } from './media_types.ts'
import type { EngineError } from './player_engine.ts'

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
  failed: (error: EngineError) => void,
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
  player.attachMediaElement(video)
  player.load()
  revokeWorkerAddress(player)
  return () => player.destroy()
}

/** The library makes an address for each worker that it starts and never gives it back: a quarter of a megabyte each. */
function revokeWorkerAddress(player: object) {
  const { _player_engine: engine } = player as {
    _player_engine?: { _transmuxer?: { _worker?: { objectURL?: string } } }
  }
  const address = engine?._transmuxer?._worker?.objectURL
  if (address) URL.revokeObjectURL(address)
}
