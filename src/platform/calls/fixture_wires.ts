import { WireEnd, type Wire } from './wire.ts'

/** For tests: two wires within one thread. What is sent on one arrives on the other. */
export function wirePair(): [Wire, Wire] {
  const ends = [new WireEnd(), new WireEnd()] as const
  const close = () => ends.forEach((end) => end.tellClosed())
  const wire = (mine: WireEnd, other: WireEnd): Wire => ({
    send: (text) => queueMicrotask(() => other.closed || other.deliver(text)),
    receive: (receiver) => mine.receive(receiver),
    onClose: (listener) => mine.onClose(listener),
    close,
  })
  return [wire(ends[0], ends[1]), wire(ends[1], ends[0])]
}
