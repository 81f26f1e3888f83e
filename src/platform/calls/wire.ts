/** A connection that carries texts both ways: a socket, or a thread's message port. */
export interface Wire {
  send(text: string): void
  /** Sets the one receiver. Texts that came earlier are kept for it. */
  receive(receiver: (text: string) => void): void
  onClose(listener: () => void): void
  close(): void
}

/** What all wires have in common: early texts wait for the receiver, and closing is told once. */
export class WireEnd {
  #receiver: ((text: string) => void) | null = null
  #early: string[] = []
  readonly #closeListeners = new Set<() => void>()
  closed = false

  deliver(text: string) {
    if (this.#receiver) this.#receiver(text)
    else this.#early.push(text)
  }

  receive(receiver: (text: string) => void) {
    this.#receiver = receiver
    for (const text of this.#early.splice(0)) receiver(text)
  }

  onClose(listener: () => void) {
    if (this.closed) listener()
    else this.#closeListeners.add(listener)
  }

  tellClosed() {
    if (this.closed) return
    this.closed = true
    for (const listener of this.#closeListeners) listener()
  }
}

/**
 * Sending this text through a channel of a split wire closes the channel. The wire stays open, and the next use opens
 * the channel anew.
 */
export const channelClosed = ''

/** Runs several wires over one. Each text starts with the name of its channel, a single character. */
export function splitWire(wire: Wire): (channel: string) => Wire {
  const ends = new Map<string, WireEnd>()
  const endOf = (channel: string) => {
    let end = ends.get(channel)
    if (!end) {
      end = new WireEnd()
      ends.set(channel, end)
    }
    return end
  }
  wire.receive((text) => {
    const channel = text[0]!
    if (text.length > 1) return endOf(channel).deliver(text.slice(1))
    ends.get(channel)?.tellClosed()
    ends.delete(channel)
  })
  wire.onClose(() => {
    for (const end of ends.values()) end.tellClosed()
  })
  return (channel) => {
    const end = endOf(channel)
    return {
      send: (text) => wire.send(channel + text),
      receive: (receiver) => end.receive(receiver),
      onClose: (listener) => end.onClose(listener),
      close: () => end.tellClosed(),
    }
  }
}
