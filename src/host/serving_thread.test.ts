import { Worker } from 'node:worker_threads'
import { expect, onTestFinished, test } from 'vitest'
import { configureLogger } from '../core/log/logger.ts'
import type { Wire } from '../platform/calls/wire.ts'
import { ServingThread } from './serving_thread.ts'

configureLogger({ print: () => {} })

/** A worker that answers each text with its own number, and dies of the text "die". */
const program = `
  const { parentPort, workerData } = require('node:worker_threads')
  parentPort.on('message', ({ page }) => page.on('message', (text) => {
    if (text === 'die') process.exit(1)
    page.postMessage(String(workerData))
  }))`

const answer = (wire: Wire) =>
  new Promise<string>((resolve) => {
    wire.receive(resolve)
    wire.onClose(() => resolve('closed'))
  })

test('whoever calls a thread that has died hears of it, or gets an answer from the next one', async () => {
  let started = 0
  const workers: Worker[] = []
  const thread = new ServingThread('test', () => {
    const worker = new Worker(program, { eval: true, workerData: ++started })
    workers.push(worker)
    return worker
  })
  onTestFinished(() => thread.close())
  const call = (text: string) => {
    const wire = thread.connect()
    wire.send(text)
    return answer(wire)
  }
  expect(await call('hello')).toBe('1')
  const exit = new Promise((resolve) => workers[0]!.once('exit', resolve))
  expect(await call('die')).toBe('closed')
  // The dead worker's ports close a little before its exit is known.
  const early = call('hello')
  await exit
  const late = call('hello')
  expect(['closed', '2']).toContain(await early)
  expect(await late).toBe('2')
})
