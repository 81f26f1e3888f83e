import { once } from 'node:events'
import { connect, type TLSSocket } from 'node:tls'
import { AppLogger } from '../../core/log/logger.ts'
import { within } from '../../core/state/within.ts'

export interface CastMessage {
  readonly type: string
  readonly requestId?: number
  readonly [key: string]: unknown
}

export const castNamespaces = {
  connection: 'urn:x-cast:com.google.cast.tp.connection',
  heartbeat: 'urn:x-cast:com.google.cast.tp.heartbeat',
  receiver: 'urn:x-cast:com.google.cast.receiver',
  media: 'urn:x-cast:com.google.cast.media',
} as const
export type CastTopic = keyof typeof castNamespaces

const ownId = 'sender-0'
export const receiverId = 'receiver-0'
const connectMs = 5000
const answerMs = 10_000
const pingEveryMs = 5000
/** A receiver that says nothing for this long counts as gone. */
const silenceMs = 12_000
const longestMessage = 64 * 1024

/** A TLS connection to a receiver, on which short framed messages go both ways. */
export class CastChannel {
  readonly #socket: TLSSocket
  readonly #hear: (topic: CastTopic, message: CastMessage) => void
  readonly #waiting = new Map<number, (answer: CastMessage) => void>()
  readonly closed: Promise<void>
  #received = Buffer.alloc(0)
  #lastRequest = 0
  #heardAt = performance.now()

  private constructor(socket: TLSSocket, hear: (topic: CastTopic, message: CastMessage) => void) {
    this.#socket = socket
    this.#hear = hear
    this.closed = new Promise((resolve) => socket.once('close', () => resolve()))
    socket.on('error', () => socket.destroy()) // `closed` reports that the connection has ended
    socket.on('data', (bytes: Buffer) => this.#take(bytes))
    const pinging = setInterval(() => {
      if (performance.now() - this.#heardAt > silenceMs) socket.destroy()
      else this.send('heartbeat', receiverId, { type: 'PING' })
    }, pingEveryMs)
    socket.once('close', () => clearInterval(pinging))
    this.greet(receiverId)
  }

  static async open(
    { address, port }: { address: string; port: number },
    hear: (topic: CastTopic, message: CastMessage) => void,
  ): Promise<CastChannel> {
    // Receivers sign their certificates themselves, so there is nothing to check these against.
    const socket = connect({ host: address, port, rejectUnauthorized: false })
    try {
      await once(socket, 'secureConnect', { signal: AbortSignal.timeout(connectMs) })
    } catch (error) {
      socket.destroy()
      throw error
    }
    return new CastChannel(socket, hear)
  }

  /** Greets the receiver, or a player on it. Neither answers anybody who hasn't greeted it. */
  greet(to: string) {
    this.send('connection', to, { type: 'CONNECT' })
  }

  send(topic: CastTopic, to: string, message: CastMessage) {
    this.#socket.write(framed(castNamespaces[topic], to, JSON.stringify(message)))
  }

  get isClosed() {
    return this.#socket.destroyed
  }

  /**
   * Sends a request and returns the answer. Throws when none comes. `heard` gets the answer before any later message is
   * handled.
   */
  async ask(
    topic: CastTopic,
    to: string,
    message: CastMessage,
    { withinMs = answerMs, heard = (_answer: CastMessage) => {} } = {},
  ): Promise<CastMessage> {
    const requestId = ++this.#lastRequest
    const answer = new Promise<CastMessage>((resolve) => {
      this.#waiting.set(requestId, (given) => {
        resolve(given)
        heard(given)
      })
    })
    this.send(topic, to, { ...message, requestId })
    const given = await within(withinMs, Promise.race([answer, this.closed]))
    this.#waiting.delete(requestId)
    if (!given) throw new Error(`the receiver didn't answer ${message.type}`)
    return given
  }

  close() {
    this.#socket.end()
    this.#socket.destroySoon()
  }

  #take(bytes: Buffer) {
    this.#heardAt = performance.now()
    this.#received = Buffer.concat([this.#received, bytes])
    while (this.#received.length >= 4) {
      const length = this.#received.readUInt32BE(0)
      if (length > longestMessage) return void this.#socket.destroy()
      if (this.#received.length < 4 + length) return
      const message = readFrame(this.#received.subarray(4, 4 + length))
      this.#received = this.#received.subarray(4 + length)
      try {
        if (message) this.#handle(message)
      } catch (error) {
        // Anything in the network can pose as a receiver, so no message may end the host.
        AppLogger.warn(`cast: a message was not understood: ${String(error)}`)
      }
    }
  }

  #handle({ topic, from, message }: { topic: CastTopic; from: string; message: CastMessage }) {
    if (topic === 'heartbeat') {
      if (message.type === 'PING') this.send('heartbeat', from, { type: 'PONG' })
      return
    }
    if (message.requestId) this.#waiting.get(message.requestId)?.(message)
    this.#hear(topic, message)
  }
}

/** A protocol buffer: version, sender, receiver, namespace, kind of payload (0: text) and payload. */
function framed(namespace: string, to: string, payload: string): Buffer {
  const body = Buffer.concat([
    Buffer.from([0x08, 0]),
    textField(2, ownId),
    textField(3, to),
    textField(4, namespace),
    Buffer.from([0x28, 0]),
    textField(6, payload),
  ])
  const length = Buffer.alloc(4)
  length.writeUInt32BE(body.length)
  return Buffer.concat([length, body])
}

function textField(number: number, text: string): Buffer {
  const bytes = Buffer.from(text)
  const head = [(number << 3) | 2]
  let length = bytes.length
  for (; length > 0x7f; length >>>= 7) head.push((length & 0x7f) | 0x80)
  return Buffer.concat([Buffer.from([...head, length]), bytes])
}

/** Reads a message. Null for what isn't for us: binary messages, and topics that we don't know. */
function readFrame(body: Buffer) {
  const texts = new Map<number, string>()
  let at = 0
  const readNumber = () => {
    let value = 0
    for (let shift = 0; at < body.length; shift += 7) {
      const byte = body[at++]!
      value += (byte & 0x7f) * 2 ** shift
      if (byte < 0x80) break
    }
    return value
  }
  while (at < body.length) {
    const key = readNumber()
    const value = readNumber()
    if ((key & 7) !== 2) continue
    texts.set(key >> 3, body.subarray(at, at + value).toString())
    at += value
  }
  const topic = Object.entries(castNamespaces).find(([, namespace]) => namespace === texts.get(4))?.[0]
  const message = parseMessage(texts.get(6) ?? '')
  return topic && message ? { topic: topic as CastTopic, from: texts.get(2) ?? receiverId, message } : null
}

function parseMessage(text: string): CastMessage | null {
  try {
    const message = JSON.parse(text) as CastMessage | null
    return typeof message?.type === 'string' ? message : null
  } catch {
    return null
  }
}
