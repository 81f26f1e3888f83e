import Hls, { BufferController } from 'hls.js'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import { ExactBuffers } from './hls_mends.ts'
import { mendMpegts } from './mpegts_mends.ts'
import { loadMpegts, playTransportStream } from './transport_stream_playback.ts'

const logged: string[] = []
configureLogger({ print: (line) => logged.push(line) })
beforeEach(() => void (logged.length = 0))

/** As much of a browser as the libraries need before anything comes. */
class Part {
  static isTypeSupported = () => true
  addEventListener() {}
  removeAttribute() {}
  postMessage() {}
  load() {}
}
beforeAll(() => {
  for (const name of ['self', 'window']) vi.stubGlobal(name, globalThis)
  for (const name of ['Worker', 'MediaSource']) vi.stubGlobal(name, Part)
  vi.spyOn(URL, 'createObjectURL').mockReturnValue('blob:one')
})

test('the installed libraries have all that our mends of them need', async () => {
  const video = new Part() as unknown as HTMLVideoElement
  playTransportStream(await loadMpegts(), video, 'http://127.0.0.1/', { failed() {}, endedEmpty() {} })
  new Hls({ bufferController: ExactBuffers })
  expect(logged.join('\n')).toBe('')
})

test('libraries that have changed inside play on with their faults, which are told', () => {
  mendMpegts({ _player_engine: { _mse_controller: {} } })
  Object.assign(BufferController.prototype, { appendExecutor: undefined })
  new Hls({ bufferController: ExactBuffers })
  const missing = logged.join('\n').match(/(?<=nothing is called ).*/g)
  expect(missing).toEqual([
    '_player_engine._transmuxer._worker.objectURL',
    '_player_engine._mse_controller.appendMediaSegment',
    '_player_engine._mse_controller._doAppendSegments',
    'appendExecutor',
  ])
})
