import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import type { AddressInfo, Socket } from 'node:net'
import { Server } from 'castv2'
import { untilAborted } from '../../src/core/state/until_aborted.ts'
import { dnsAnswer, dnsName, dnsTexts, recordTypes } from '../../src/host/cast/dns_message.ts'
import { castService, multicastDns } from '../../src/host/cast/receiver_search.ts'
import { selfSignedCertificate } from '../certificate.ts'

/** What a receiver may do with a stream, and with whoever speaks to it. */
export const manners = {
  plays: 'plays what it is sent',
  refuses: 'refuses each stream',
  'is slow': 'begins with a stream only once it "plays" again',
  "can't decode": 'takes a stream and then gives up',
  'is silent': 'plays on and answers nobody',
  'is away': 'plays on, and nobody in the network finds it',
} as const
export type Manner = keyof typeof manners
export const isManner = (text: string): text is Manner => Object.hasOwn(manners, text)

/** The length that the receiver tells for each film. */
export const filmSeconds = 7200

interface LoadedMedia {
  contentId: string
  contentType: string
  streamType: string
  metadata: object
}

export interface SampleReceiver {
  readonly port: number
  behave(manner: Manner): void
  /** All load requests, oldest first. */
  readonly loads: { media: LoadedMedia; currentTime: number; customData?: object }[]
  /** Whether the receiver's player runs, with or without a stream. */
  readonly isLaunched: boolean
  /** "IDLE" without a stream. */
  readonly state: 'IDLE' | 'PLAYING' | 'PAUSED'
  /** Sends this message to everyone who is connected, whatever it says. */
  say(message: object): void
  /** Acts as if another sender had sent a film, to the player that runs on the receiver if there is one. */
  playOthers(address: string): void
  /** Ends the stream, as at the end of a film or when the provider ends it. Real receivers don't say how far it was. */
  runOut(): void
  /** Acts as if somebody had ended the stream with the receiver's own remote control. */
  stop(): void
  /** Ends the receiver without a word, as when its plug is pulled. */
  close(): Promise<void>
}

const withLength = (media: LoadedMedia) => ({
  ...media,
  ...(media.streamType === 'BUFFERED' && { duration: filmSeconds }),
})

const prefix = 'urn:x-cast:com.google.cast.'

interface Question {
  readonly client: string | null
  readonly requestId: number
}
const nobody: Question = { client: null, requestId: 0 }

/** A receiver on this machine, for tests and for trying things by hand. It fetches what it plays, and shows nothing. */
export async function startReceiver({ name = 'Living room', host = '127.0.0.1' } = {}): Promise<SampleReceiver> {
  const certificate = selfSignedCertificate(host)
  const server = new Server({ key: certificate, cert: certificate })
  await new Promise<void>((resolve) => server.listen(0, host, resolve))
  const { port } = server.server.address() as AddressInfo
  const clients = new Set<string>()
  const loads: SampleReceiver['loads'] = []
  const sockets = new Set<Socket>()
  const receiver = { isLaunched: false, state: 'IDLE' as SampleReceiver['state'] }
  let manner: Manner = 'plays'
  /** How often the player was started. Each start gets a session of its own. */
  let launches = 0
  let playing = new AbortController()
  let mayBegin = Promise.withResolvers<void>()
  mayBegin.resolve()

  /** Sends a message to all clients. Only the client that has asked gets the number of its question with it. */
  const tell = (from: string, topic: string, message: object, { client, requestId }: Question = nobody) => {
    if (manner === 'is silent' || manner === 'is away') return
    for (const to of clients) {
      const text = JSON.stringify({ ...message, requestId: to === client ? requestId : 0 })
      server.send(to, from, '*', prefix + topic, text)
    }
  }
  const launch = () => {
    if (!receiver.isLaunched) launches++
    receiver.isLaunched = true
  }
  const applications = () =>
    receiver.isLaunched
      ? [{ appId: 'CC1AD845', displayName: 'Player', sessionId: `session ${launches}`, transportId: 'player' }]
      : []
  const tellStatus = (asked?: Question) =>
    tell('receiver-0', 'receiver', { type: 'RECEIVER_STATUS', status: { applications: applications() } }, asked)
  const tellMedia = (asked?: Question, more: object = {}) => {
    const { media, currentTime } = loads.at(-1) ?? {}
    const status = media
      ? [{ mediaSessionId: loads.length, playerState: receiver.state, currentTime, media: withLength(media), ...more }]
      : []
    tell('player', 'media', { type: 'MEDIA_STATUS', status }, asked)
  }
  const end = () => {
    playing.abort()
    receiver.state = 'IDLE'
  }

  /** Answers as real receivers do: once the stream has begun, was refused, or another one has taken its place. */
  async function load(message: SampleReceiver['loads'][number], asked?: Question) {
    const hasPlayed = receiver.state !== 'IDLE'
    end()
    if (hasPlayed) tellMedia(undefined, { idleReason: 'INTERRUPTED' })
    if (manner === 'refuses') return tell('player', 'media', { type: 'LOAD_FAILED' }, asked)
    loads.push(message)
    const { signal } = (playing = new AbortController())
    // The receiver doesn't fetch streams that other senders have sent.
    const stream = asked ? await fetch(message.media.contentId, { signal }).catch(() => null) : new Response()
    if (stream?.ok) await Promise.race([mayBegin.promise, untilAborted(signal)])
    if (signal.aborted) return tell('player', 'media', { type: 'LOAD_CANCELLED' }, asked)
    if (!stream?.ok) return tell('player', 'media', { type: 'LOAD_FAILED' }, asked)
    receiver.state = 'PLAYING'
    tellMedia(asked)
    if (manner === "can't decode") {
      end()
      return tellMedia(undefined, { idleReason: 'ERROR' })
    }
    try {
      for await (const _ of stream.body ?? []);
    } catch {
      // the stream has ended
    }
  }

  server.on('message', (client, from, _to, namespace, data) => {
    const message = JSON.parse(data) as { type: string; requestId: number }
    const { type, requestId } = message
    const asked = { client, requestId }
    clients.add(client)
    if (manner === 'is silent') return
    if (type === 'PING') server.send(client, 'receiver-0', from, namespace, JSON.stringify({ type: 'PONG' }))
    else if (type === 'GET_STATUS' && namespace.endsWith('receiver')) tellStatus(asked)
    else if (type === 'GET_STATUS') tellMedia(asked)
    else if (type === 'LAUNCH') {
      launch()
      tellStatus(asked)
    } else if (type === 'STOP' && 'mediaSessionId' in message) {
      end()
      tellMedia(asked, { idleReason: 'CANCELLED' })
    } else if (type === 'STOP') {
      end()
      receiver.isLaunched = false
      tellStatus(asked)
    } else if (type === 'LOAD') load(message as never, asked).catch(() => {}) // never fails
    else if (type === 'PLAY' || type === 'PAUSE') {
      receiver.state = type === 'PLAY' ? 'PLAYING' : 'PAUSED'
      tellMedia(asked)
    }
  })
  server.server.on('secureConnection', (socket) => {
    const client = `${socket.remoteAddress}:${socket.remotePort}`
    socket.on('error', () => {}) // the client is gone
    socket.once('close', () => {
      clients.delete(client)
      sockets.delete(socket)
    })
    sockets.add(socket)
    if (manner === 'is away') socket.destroy()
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
    if (message.includes('_googlecast') && manner !== 'is away') lookup.send(answer, askedFrom, address)
  })
  lookup.bind(multicastDns.port, () => lookup.addMembership(multicastDns.address, host))
  await once(lookup, 'listening')

  return Object.assign(receiver, {
    port,
    loads,
    behave(wanted: Manner) {
      manner = wanted
      if (manner === 'is slow') mayBegin = Promise.withResolvers()
      else mayBegin.resolve()
      if (manner === 'is away') for (const socket of sockets) socket.destroy()
    },
    say(message: object) {
      tell('receiver-0', 'receiver', message)
    },
    playOthers(address: string) {
      launch()
      const metadata = { metadataType: 0, title: "Somebody else's film" }
      const media = { contentId: address, contentType: 'video/mp4', streamType: 'BUFFERED', metadata }
      load({ media, currentTime: 7 }).catch(() => {}) // never fails
    },
    runOut() {
      end()
      tellMedia(undefined, { idleReason: 'FINISHED', currentTime: 0 })
    },
    stop() {
      end()
      receiver.isLaunched = false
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
