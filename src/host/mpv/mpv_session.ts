import { randomBytes } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { mayOpen } from '../../core/network/allowed_addresses.ts'
import { changeableMpvProperties, type ChangeableMpvProperty, type MpvEvent } from '../../platform/contracts.ts'
import { refuse } from '../loopback.ts'
import { converterHost } from '../media/ffmpeg.ts'
import type { MediaSource } from '../media/media_server.ts'
import type { SessionServices } from '../media/media_session.ts'
import type { PlayerProcess } from './spawn_player.ts'
import { StreamRelay } from '../media/stream_relay.ts'

/** Gives a libmpv process its streams, and the page the player's events and pictures. */
export class MpvSession implements MediaSource {
  readonly secret = randomBytes(16).toString('hex')
  readonly #services: SessionServices
  readonly #port: number
  readonly #tell: (event: MpvEvent) => void
  readonly #process: PlayerProcess
  #relay: StreamRelay | null = null
  #leaving = new AbortController()

  constructor(services: SessionServices, port: number, process: PlayerProcess, tell: (event: MpvEvent) => void) {
    this.#services = services
    this.#port = port
    this.#process = process
    this.#tell = tell
  }

  async open(address: string, headers: Readonly<Record<string, string>>) {
    this.leave()
    this.#relay = null
    const { player } = this.#process
    const [, file] = /^file:\/\/(.+)$/.exec(address) ?? []
    if (file) return player.open(await this.#services.locateFile(file))
    const stream = this.#services.connections.use(address, headers, this.#leaving.signal)
    if (mayOpen('host', address)) {
      this.#relay = new StreamRelay(stream.client, address, `http://${converterHost}/`)
      await player.open(this.#relay.address, `http://libmpv:${this.secret}@127.0.0.1:${this.#port}`)
    } else if (mayOpen('libmpv', address)) await stream.open(() => player.open(address))
    else throw new Error('an address that may not be played')
  }

  /** Ends the stream's connections. */
  leave() {
    this.#leaving.abort()
    this.#leaving = new AbortController()
  }

  async change(property: ChangeableMpvProperty, value: string) {
    if (!changeableMpvProperties.includes(property)) throw new Error(`${property} may not be changed`)
    await this.#process.player.change(property, value)
  }

  read(properties: readonly string[]) {
    return this.#process.player.read(properties)
  }

  /**
   * Tells the page of an event. When a stream has ended or failed, a failure of the relay is told instead, since the
   * relay knows better why libmpv got nothing more.
   */
  hear(event: MpvEvent) {
    const failure = this.#relay?.failure
    const isEnd = event.type === 'ended' || event.type === 'failed'
    this.#tell(isEnd && failure ? { type: 'failed', failure } : event)
  }

  async answer(request: IncomingMessage, response: ServerResponse, address: URL) {
    if (address.host === converterHost && this.#relay) return this.#relay.answer(request, response, address)
    const [, name, file] = address.pathname.split('/')
    if (address.host === converterHost || name === this.secret || file !== 'pictures') return refuse(response, 404)
    response.setHeader('Content-Type', 'application/octet-stream')
    response.setHeader('Connection', 'close')
    const headers = Object.entries(response.getHeaders()).map(([header, value]) => `${header}: ${String(value)}`)
    this.#process.sendPictures(response.socket!, ['HTTP/1.1 200 OK', ...headers, '', ''].join('\r\n'))
  }
}
