import { Worker, parentPort, type MessagePort } from 'node:worker_threads'
import { WireEnd, type Wire } from '../calls/wire.ts'

/** Makes a wire of a message port, or of a worker that this thread has started. */
export function portWire(port: MessagePort | Worker): Wire {
  const end = new WireEnd()
  const deliver = (message: unknown) => {
    if (typeof message === 'string') end.deliver(message)
  }
  const tellClosed = () => end.tellClosed()
  if (port instanceof Worker) port.on('message', deliver).on('exit', tellClosed)
  else port.on('message', deliver).on('close', tellClosed)
  return {
    send: (text) => {
      if (!end.closed) (port as MessagePort).postMessage(text)
    },
    receive: (receiver) => end.receive(receiver),
    onClose: (listener) => end.onClose(listener),
    close: () => {
      end.tellClosed()
      if (!(port instanceof Worker)) port.close()
    },
  }
}

/** The wire from a worker thread to the one that started it. */
export function parentWire(): Wire {
  if (!parentPort) throw new Error('this file runs in a worker thread')
  return portWire(parentPort)
}
