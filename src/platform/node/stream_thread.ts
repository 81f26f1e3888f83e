import { MessageChannel, Worker, workerData, type MessagePort } from 'node:worker_threads'
import { errorFromData, errorToData, type ErrorData } from '../../core/errors/error_data.ts'
import { configureLogger, logThreshold } from '../../core/log/logger.ts'

/**
 * Runs the work of `file`, which calls `serveStream`, in a thread of its own. The thread ends with the caller's loop.
 */
export async function* throughThread<I, O>(file: URL, input: AsyncIterable<I>, options: unknown): AsyncGenerator<O> {
  const { port1: toThread, port2: incoming } = new MessageChannel()
  const { port1: fromThread, port2: outgoing } = new MessageChannel()
  const thread = new Worker(file, {
    workerData: { incoming, outgoing, options } satisfies ThreadData,
    transferList: [incoming, outgoing],
    // Without these limits, up to a hundred megabytes of garbage pile up before it is collected.
    resourceLimits: { maxYoungGenerationSizeMb: 16, maxOldGenerationSizeMb: 128 },
  })
  const died = Promise.withResolvers<never>()
  thread.on('error', died.reject).on('exit', () => died.reject(new Error('the thread ended before its work')))
  died.promise.catch(() => {}) // after the loop, nobody else waits for this promise
  sendItems(toThread, input, 8).catch(died.reject)
  try {
    const output = receiveItems<O>(fromThread)
    for (;;) {
      const { done, value } = await Promise.race([output.next(), died.promise])
      if (done) return
      yield value
    }
  } finally {
    await thread.terminate()
  }
}

/** Turns the incoming stream into the outgoing one. Called by the thread's own file. */
export async function serveStream<I, O, Options>(
  work: (input: AsyncIterable<I>, options: Options) => AsyncIterable<O>,
) {
  configureLogger({ threshold: logThreshold(process.env.QORVANE_LOG) })
  const { incoming, outgoing, options } = workerData as ThreadData
  await sendItems(outgoing, work(receiveItems<I>(incoming), options as Options), 2)
}

interface ThreadData {
  incoming: MessagePort
  outgoing: MessagePort
  options: unknown
}

type Message<T> = { item: T } | { error: ErrorData } | 'end'

/** Sends items, but never more than `ahead` that the receiver hasn't taken yet. */
async function sendItems<T>(port: MessagePort, items: AsyncIterable<T>, ahead: number) {
  let free = ahead
  let wake = () => {}
  let isClosed = false
  port.on('message', () => {
    free++
    wake()
  })
  port.on('close', () => {
    isClosed = true
    wake()
  })
  const send = (message: Message<T>) => port.postMessage(message)
  try {
    for await (const item of items) {
      while (free === 0 && !isClosed) await new Promise<void>((resolve) => (wake = resolve))
      if (isClosed) return
      free--
      send({ item })
    }
    send('end')
  } catch (error) {
    send({ error: errorToData(error) })
  }
}

async function* receiveItems<T>(port: MessagePort): AsyncGenerator<T> {
  const received: Message<T>[] = []
  let wake = () => {}
  port.on('message', (message: Message<T>) => {
    received.push(message)
    wake()
  })
  for (;;) {
    while (received.length === 0) await new Promise<void>((resolve) => (wake = resolve))
    const message = received.shift()!
    if (message === 'end') return
    if ('error' in message) throw errorFromData(message.error)
    port.postMessage('taken')
    yield message.item
  }
}
