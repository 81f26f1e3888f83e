/*
 * Checks by way of the log that the mends still find the private parts of hls.js and mpegts.js:
 * `mend` writes there when `withParts` misses one.
 */
import Hls, { BufferController } from 'hls.js'
import { defaultConfig } from 'mpegts.js/src/config.js'
import { beforeEach, expect, test, vi } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import * as hls from './hls_mends.ts'
import * as mpegts from './mpegts_mends.ts'

// Hoisted code runs before the imports, so `self` exists by the time the libraries are loaded.
vi.hoisted(() => vi.stubGlobal('self', globalThis))
const logged: string[] = []
configureLogger({ print: (line) => logged.push(line) })
beforeEach(() => void (logged.length = 0))

test('the installed libraries have all that our mends of them need', () => {
  new mpegts.ExactBuffers(defaultConfig)._doAppendSegments()
  new Hls({ bufferController: hls.ExactBuffers })
  expect(logged.join('\n')).toBe('')
})

test('libraries that have changed inside play on with their faults, which are told', () => {
  Object.assign(new mpegts.ExactBuffers(defaultConfig), { _mimeTypes: {} })._doAppendSegments()
  // The prototype stays changed afterwards, so the test with the intact libraries has to come
  // first.
  Object.assign(BufferController.prototype, { appendExecutor: undefined })
  new Hls({ bufferController: hls.ExactBuffers })
  const missing = logged.join('\n').match(/(?<=nothing is called ).*/g)
  expect(missing).toEqual(['_mimeTypes.audio', 'appendExecutor'])
})
