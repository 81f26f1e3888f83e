import { defaultConfig } from 'mpegts.js/src/config.js'
import type { Segment } from 'mpegts.js/src/core/mse-controller.js'
import LoggingControl from 'mpegts.js/src/utils/logging-control.js'
import { streamFailure } from '../../../core/errors/stream_failure.ts'
import { passHoles } from './holes.ts'
import { ExactBuffers } from './mpegts_mends.ts'
import type { PlaybackOptions } from './source_playback.ts'

LoggingControl.enableAll = false

const config = {
  ...defaultConfig,
  isLive: true,
  enableStashBuffer: false,
  autoCleanupSourceBuffer: true,
  autoCleanupMaxBackwardDuration: 30,
  autoCleanupMinBackwardDuration: 10,
}

/** The worker's messages that are used here. */
type WorkerMessage =
  | { readonly msg: 'init_segment' | 'media_segment'; readonly data: { readonly data: Segment } }
  | { readonly msg: 'demux_error'; readonly data: { readonly type: string } }
  | { readonly msg: 'media_info' | 'loading_complete' }

/**
 * A worker that is ready for the next stream. On a slow television, starting one takes longer than everything else that
 * a new picture needs.
 */
let readyWorker: Worker | null = null

export function prepareWorker(): Worker {
  readyWorker ??= new Worker(new URL('./transport_stream_worker.ts', import.meta.url), { type: 'module' })
  return readyWorker
}

/** Ends the worker's stream, and then keeps the worker for the next one. */
function giveBack(worker: Worker) {
  worker.onmessage = ({ data }: MessageEvent<{ msg: string }>) => {
    if (data.msg !== 'destroyed') return
    if (readyWorker) worker.terminate()
    else readyWorker = worker
  }
  worker.postMessage({ cmd: 'destroy' })
}

/** Plays a transport stream from the host. Returns the function that stops it. */
export function playTransportStream(
  video: HTMLVideoElement,
  url: string,
  { failed, endedEmpty }: Pick<PlaybackOptions, 'failed' | 'endedEmpty'>,
): () => void {
  const worker = prepareWorker()
  readyWorker = null
  // `url` is absolute, since the worker can't resolve relative addresses.
  worker.postMessage({ cmd: 'init', param: [{ type: 'mpegts', cors: true, withCredentials: true, url }, config] })
  worker.postMessage({ cmd: 'start' })
  const buffers = new ExactBuffers(config)
  const fail = (message: string) => failed(streamFailure('decode', message))
  buffers.on('error', ({ msg }) => fail(msg))
  buffers.initialize({ getCurrentTime: () => video.currentTime, getReadyState: () => video.readyState })
  video.src = buffers.getObjectURL()
  let hasBegun = false
  let hasTracks = false
  let isOpen = false
  let isComplete = false
  // Waits for `source_open`: if that came after `endOfStream`, as with very short streams, the library would hang.
  const endIfComplete = () => {
    if (isOpen && isComplete) buffers.endOfStream()
  }
  buffers.on('source_open', () => {
    isOpen = true
    endIfComplete()
  })
  worker.onmessage = ({ data: message }: MessageEvent<WorkerMessage>) => {
    switch (message.msg) {
      case 'init_segment':
        hasBegun = true
        buffers.appendInitSegment(message.data.data)
        break
      case 'media_segment':
        try {
          buffers.appendMediaSegment(message.data.data)
        } catch {
          // The `<video>` reports this failure by an event.
        }
        break
      case 'media_info':
        hasTracks = true
        break
      case 'loading_complete':
        // Without any data, `endOfStream` would make the `<video>` complain of an unknown codec.
        isComplete = hasBegun
        endIfComplete()
        // `hasTracks` alone doesn't tell whether anything plays: it stays false for a stream that has only sound.
        if (!hasBegun || (!hasTracks && video.readyState === 0)) endedEmpty()
        break
      case 'demux_error':
        fail(message.data.type)
    }
  }
  // The next stream's worker starts once this picture plays, so as not to delay it.
  video.addEventListener('playing', prepareWorker, { once: true })
  const stopLooking = passHoles(video)
  return () => {
    stopLooking()
    giveBack(worker)
    buffers.destroy()
    video.removeAttribute('src')
    video.load()
  }
}
