import type { ChildProcess } from 'node:child_process'
import { WireEnd, type Wire } from '../calls/wire.ts'

/** The wire between a process and one that it has forked, seen from either. */
export function processWire(other: ChildProcess | NodeJS.Process): Wire {
  const end = new WireEnd()
  const emitter: NodeJS.EventEmitter = other
  emitter.on('message', (message: unknown) => {
    if (typeof message === 'string') end.deliver(message)
  })
  emitter.on('disconnect', () => end.tellClosed())
  return {
    send: (text) => {
      // Whether it arrives or not: "disconnect" tells that the other one has gone.
      if (other.connected) (other as ChildProcess).send(text, () => {})
    },
    receive: (receiver) => end.receive(receiver),
    onClose: (listener) => end.onClose(listener),
    close: () => other.disconnect?.(),
  }
}
