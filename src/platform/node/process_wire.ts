import type { ChildProcess } from 'node:child_process'
import { WireEnd, type Wire } from '../calls/wire.ts'

/** The wire between a process and another one that it has forked, for use on both sides. */
export function processWire(other: ChildProcess | NodeJS.Process): Wire {
  const end = new WireEnd()
  const emitter: NodeJS.EventEmitter = other
  emitter.on('message', (message: unknown) => {
    if (typeof message === 'string') end.deliver(message)
  })
  emitter.on('disconnect', () => end.tellClosed())
  return {
    send: (text) => {
      // Errors in sending are ignored: "disconnect" tells when the other process is gone.
      if (other.connected) (other as ChildProcess).send(text, () => {})
    },
    receive: (receiver) => end.receive(receiver),
    onClose: (listener) => end.onClose(listener),
    close: () => other.disconnect?.(),
  }
}
