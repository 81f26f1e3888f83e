import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { Server } from 'castv2'
import { dnsAnswer, dnsName, dnsTexts, recordTypes } from '../../src/host/cast/dns_message.ts'
import { castService, multicastDns } from '../../src/host/cast/receiver_search.ts'
import { selfSignedCertificate } from '../certificate.ts'

/** What a receiver may do with a stream. */
export const manners = ['plays', 'refuses', "can't decode"] as const
export type Manner = (typeof manners)[number]

interface LoadedMedia {
  contentId: string
  contentType: string
  streamType: string
  metadata: object
}

export interface SampleReceiver {
  readonly port: number
  manner: Manner
  /** All load requests, oldest first. */
  readonly loads: { media: LoadedMedia; currentTime: number; customData?: object }[]
  /** "IDLE" without a stream. */
  readonly state: 'IDLE' | 'PLAYING' | 'PAUSED'
  /** To everyone who is connected, whatever it may be. */
  say(message: object): void
  /** Somebody takes its own remote control and ends it. */
  stop(): void
  /** As when its plug is pulled. */
  close(): Promise<void>
}

const prefix = 'urn:x-cast:com.google.cast.'

/** A receiver on this machine, for tests and for trying things by hand. It fetches what it plays, and shows nothing. */
export async function startReceiver({ name = 'Living room', host = '127.0.0.1' } = {}): Promise<SampleReceiver> {
  const certificate = selfSignedCertificate(host)
  const server = new Server({ key: certificate, cert: certificate })
  await new Promise<void>((resolve) => server.listen(0, host, resolve))
  const { port } = server.server.address() as AddressInfo
  const clients = new Set<string>()
  const loads: SampleReceiver['loads'] = []
  const receiver = { manner: 'plays' as Manner, state: 'IDLE' as SampleReceiver['state'] }
  let isLaunched = false
  let playing = new AbortController()

  const tell = (to: readonly string[], from: string, topic: string, message: object) => {
    for (const client of to) server.send(client, from, '*', prefix + topic, JSON.stringify(message))
  }
  const applications = () =>
    isLaunched ? [{ appId: 'CC1AD845', displayName: 'Player', sessionId: 'session', transportId: 'player' }] : []
  const tellStatus = (requestId = 0) =>
    tell([...clients], 'receiver-0', 'receiver', {
      type: 'RECEIVER_STATUS',
      requestId,
      status: { applications: applications() },
    })
  const tellMedia = (requestId: number, more: object = {}) => {
    const { media, currentTime } = loads.at(-1)!
    const status = [{ mediaSessionId: loads.length, playerState: receiver.state, currentTime, media, ...more }]
    tell([...clients], 'player', 'media', { type: 'MEDIA_STATUS', requestId, status })
  }
  const end = () => {
    playing.abort()
    receiver.state = 'IDLE'
  }

  function load(message: SampleReceiver['loads'][number], requestId: number) {
    end()
    if (receiver.manner === 'refuses') return tell([...clients], 'player', 'media', { type: 'LOAD_FAILED', requestId })
    loads.push(message)
    playing = new AbortController()
    receiver.state = 'PLAYING'
    tellMedia(requestId)
    if (receiver.manner === "can't decode") {
      end()
      return tellMedia(0, { idleReason: 'ERROR' })
    }
    fetch(message.media.contentId, { signal: playing.signal })
      .then(async ({ body }) => {
        for await (const _ of body ?? []);
      })
      .catch(() => {}) // ended
  }

  server.on('message', (client, from, _to, namespace, data) => {
    const message = JSON.parse(data) as { type: string; requestId: number }
    const { type, requestId } = message
    clients.add(client)
    if (type === 'PING') server.send(client, 'receiver-0', from, namespace, JSON.stringify({ type: 'PONG' }))
    else if (type === 'LAUNCH') {
      isLaunched = true
      tellStatus(requestId)
    } else if (type === 'STOP' && 'mediaSessionId' in message) {
      end()
      tellMedia(requestId, { idleReason: 'CANCELLED' })
    } else if (type === 'STOP') {
      end()
      isLaunched = false
      tellStatus(requestId)
    } else if (type === 'LOAD') load(message as never, requestId)
    else if (type === 'PLAY' || type === 'PAUSE') {
      receiver.state = type === 'PLAY' ? 'PLAYING' : 'PAUSED'
      tellMedia(requestId)
    }
  })
  server.server.on('secureConnection', (socket) => {
    const client = `${socket.remoteAddress}:${socket.remotePort}`
    socket.on('error', () => {}) // gone
    socket.once('close', () => clients.delete(client))
  })

  const service = Buffer.concat([Buffer.from([0, 0, 0, 0, port >> 8, port & 0xff]), dnsName('sample.local')])
  const instance = `Sample-${port}.${castService}`
  const answer = dnsAnswer([
    { name: castService, type: recordTypes.pointer, data: dnsName(instance) },
    { name: instance, type: recordTypes.service, data: service },
    { name: instance, type: recordTypes.text, data: dnsTexts([`id=${port}`, `fn=${name}`, 'md=Sample receiver']) },
  ])
  const lookup = createSocket({ type: 'udp4', reuseAddr: true })
  lookup.on('message', (message, { port: askedFrom, address }) => {
    if (message.includes('_googlecast')) lookup.send(answer, askedFrom, address)
  })
  lookup.bind(multicastDns.port, () => lookup.addMembership(multicastDns.address, host))
  await once(lookup, 'listening')

  return Object.assign(receiver, {
    port,
    loads,
    say(message: object) {
      tell([...clients], 'receiver-0', 'receiver', message)
    },
    stop() {
      end()
      isLaunched = false
      tellStatus()
    },
    async close() {
      end()
      lookup.close()
      const closed = once(server.server, 'close')
      server.close()
      await closed
    },
  })
}
