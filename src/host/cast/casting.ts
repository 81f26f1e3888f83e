import { setTimeout as wait } from 'node:timers/promises'
import { AppLogger, logDebug } from '../../core/log/logger.ts'
import { redactUrl } from '../../core/log/redaction.ts'
import { isPlayableStreamAddress } from '../../core/network/allowed_addresses.ts'
import { NewestRun } from '../../core/state/newest_run.ts'
import { untilAborted } from '../../core/state/until_aborted.ts'
import type { CastDevice, CastingService, CastMedia, CastMediaStatus, CastSession } from '../../platform/contracts.ts'
import type { ProviderConnections } from '../media/provider_connections.ts'
import { CastChannel, receiverId, type CastMessage, type CastTopic } from './cast_channel.ts'
import { ownAddresses, searchReceivers, type FoundReceiver } from './receiver_search.ts'

/** The player that every receiver has. */
const defaultReceiver = 'CC1AD845'

/** When none has by then, there is none; it may still come. */
const answersWithinMs = 4000

interface OpenSession {
  readonly device: CastDevice
  readonly channel: CastChannel
  /** Of the player on the receiver. */
  readonly transportId: string
  readonly sessionId: string
  mediaSessionId: number | null
  media: CastMediaStatus | null
  /** When `media.atSeconds` was told. */
  heardAt: number
  /** Ends when the receiver no longer has the stream. */
  stream: AbortController
  readonly loads: NewestRun
}

/** Sends streams to a receiver in the local network. To its provider a playing receiver is one of our streams. */
export class Casting implements CastingService {
  readonly #connections: ProviderConnections
  readonly #found = new Map<string, FoundReceiver>()
  readonly #watchers = new Set<(session: CastSession | null) => void>()
  readonly #connects = new NewestRun()
  #session: OpenSession | null = null

  constructor(connections: ProviderConnections) {
    this.#connections = connections
  }

  async isReady() {
    return ownAddresses().length > 0
  }

  async search(found: (devices: CastDevice[]) => void, signal: AbortSignal) {
    const devices = new Map<string, CastDevice>()
    const tellNone = setTimeout(found, answersWithinMs, [])
    await searchReceivers((receiver) => {
      const { id, name, model } = receiver
      this.#found.set(id, receiver)
      if (devices.has(id)) return
      clearTimeout(tellNone)
      found([...devices.set(id, { id, name, model }).values()])
    }, signal)
    clearTimeout(tellNone)
  }

  async watch(changed: (session: CastSession | null) => void, signal: AbortSignal) {
    changed(this.#shown())
    this.#watchers.add(changed)
    await untilAborted(signal)
    this.#watchers.delete(changed)
  }

  async connect(deviceId: string): Promise<boolean> {
    const isNewest = this.#connects.start()
    await this.endSession()
    const receiver = this.#found.get(deviceId)
    if (!receiver) return false
    const { id, name, model } = receiver
    let channel: CastChannel | null = null
    let opened: OpenSession
    try {
      channel = await CastChannel.open(receiver, (topic, message) => {
        if (this.#session?.channel === channel) this.#hear(this.#session!, topic, message)
      })
      const answer = await channel.ask('receiver', receiverId, { type: 'LAUNCH', appId: defaultReceiver })
      const player = playerIn(answer)
      if (!player) throw new Error(`the receiver answered ${answer.type}`)
      channel.greet(player.transportId)
      const session = { ...player, device: { id, name, model }, channel, media: null, mediaSessionId: null }
      opened = { ...session, heardAt: 0, stream: new AbortController(), loads: new NewestRun() }
    } catch (error) {
      channel?.close()
      AppLogger.warn(`cast: connect threw: ${String(error)}`)
      return false
    }
    // The user has chosen another one meanwhile.
    if (!isNewest()) {
      await this.#end(opened)
      return false
    }
    AppLogger.info(`cast: connect to "${name}" → session started`)
    this.#session = opened
    channel.closed.then(() => this.#ended(opened)).catch(() => {}) // never fails
    this.#tell()
    return true
  }

  async load(media: CastMedia): Promise<boolean> {
    const session = this.#session
    if (!session) return false
    if (!isPlayableStreamAddress(media.address)) {
      AppLogger.warn('cast: refused a non-http(s) stream address')
      return false
    }
    const isNewest = session.loads.start()
    await stopPlaying(session)
    await this.#connections.untilRoom(media)
    if (this.#session !== session) return false
    // Another one is wanted by now.
    if (!isNewest()) return true
    const stream = (session.stream = new AbortController())
    // A recording needs the connection.
    const displaced = () => void this.endSession().catch(() => {}) // never fails
    try {
      await this.#connections.use(media.address, media.headers, stream.signal, { displaced }).open(async () => {})
      const answer = await session.channel.ask('media', session.transportId, loadRequest(media, session.sessionId))
      if (answer.type !== 'MEDIA_STATUS') throw new Error(`the receiver answered ${answer.type}`)
    } catch (error) {
      stream.abort()
      AppLogger.warn(`cast: loadMedia failed: ${String(error)}`)
      return false
    }
    AppLogger.info(`cast: loadMedia "${media.title}"`)
    logDebug(`cast: target ${redactUrl(media.address)}`)
    return true
  }

  async play() {
    this.#control('PLAY')
  }

  async pause() {
    this.#control('PAUSE')
  }

  async endSession() {
    if (this.#session) await this.#end(this.#session)
  }

  async #end(session: OpenSession) {
    const { channel, sessionId } = session
    await channel.ask('receiver', receiverId, { type: 'STOP', sessionId }).catch((error: unknown) => {
      AppLogger.warn(`cast: endSession failed: ${String(error)}`)
    })
    channel.close()
    await Promise.race([channel.closed, wait(1000)])
    this.#ended(session)
  }

  #control(type: 'PLAY' | 'PAUSE') {
    const { channel, transportId, mediaSessionId } = this.#session ?? {}
    if (mediaSessionId == null) return
    channel!.send('media', transportId!, { type, mediaSessionId, requestId: 0 })
  }

  #hear(session: OpenSession, topic: CastTopic, message: CastMessage) {
    if (topic === 'receiver' && message.type === 'RECEIVER_STATUS') {
      // Somebody ended it there, or plays something else.
      if (playerIn(message)?.sessionId !== session.sessionId) session.channel.close()
    } else if (topic === 'media' && message.type === 'MEDIA_STATUS') {
      const [status] = (message.status ?? []) as MediaStatus[]
      session.mediaSessionId = status?.mediaSessionId ?? null
      session.media = status ? shownStatus(status, session.media) : null
      session.heardAt = performance.now()
      const { playerState, idleReason = 'INTERRUPTED' } = status ?? {}
      if (playerState === 'IDLE' && idleReason !== 'INTERRUPTED') session.stream.abort()
      this.#tell()
    }
  }

  #ended(session: OpenSession) {
    session.stream.abort()
    if (this.#session !== session) return
    // Once more, since the user goes on from there.
    this.#tell()
    this.#session = null
    AppLogger.info('cast: session ended')
    this.#tell()
  }

  #tell() {
    for (const watcher of this.#watchers) watcher(this.#shown())
  }

  #shown(): CastSession | null {
    if (!this.#session) return null
    const { device, media, heardAt, channel } = this.#session
    const playedSeconds = media?.state === 'playing' ? (performance.now() - heardAt) / 1000 : 0
    return { device, isLost: channel.isLost, media: media && { ...media, atSeconds: media.atSeconds + playedSeconds } }
  }
}

/** Its provider has to notice before the next stream is asked for: a receiver asks once. */
async function stopPlaying({ channel, transportId, mediaSessionId, media, stream }: OpenSession) {
  if (mediaSessionId !== null && media?.state !== 'idle') {
    await channel.ask('media', transportId, { type: 'STOP', mediaSessionId }).catch((error: unknown) => {
      AppLogger.warn(`cast: stop failed: ${String(error)}`)
    })
  }
  stream.abort()
}

interface MediaStatus {
  mediaSessionId: number
  playerState: 'IDLE' | 'PLAYING' | 'PAUSED' | 'BUFFERING' | 'LOADING'
  idleReason?: 'CANCELLED' | 'INTERRUPTED' | 'FINISHED' | 'ERROR'
  currentTime?: number
  media?: { metadata?: { title?: string; subtitle?: string; images?: { url: string }[] } }
}

/** Most messages leave out what hasn't changed. */
function shownStatus(status: MediaStatus, before: CastMediaStatus | null): CastMediaStatus {
  const { playerState, idleReason, currentTime, media } = status
  const { title = null, subtitle = null, images } = media?.metadata ?? {}
  const content = media
    ? { title, subtitle, imageAddress: images?.[0]?.url ?? null }
    : { title: before?.title ?? null, subtitle: before?.subtitle ?? null, imageAddress: before?.imageAddress ?? null }
  const states = { IDLE: 'idle', PLAYING: 'playing', PAUSED: 'paused', BUFFERING: 'busy', LOADING: 'busy' } as const
  return {
    ...content,
    state: states[playerState],
    isRefused: playerState === 'IDLE' && idleReason === 'ERROR',
    atSeconds: currentTime ?? before?.atSeconds ?? 0,
  }
}

function playerIn({ status }: CastMessage): { transportId: string; sessionId: string } | null {
  const { applications = [] } = (status ?? {}) as {
    applications?: { appId: string; transportId: string; sessionId: string }[]
  }
  const player = applications.find(({ appId }) => appId === defaultReceiver)
  return player ? { transportId: player.transportId, sessionId: player.sessionId } : null
}

function loadRequest(
  { address, headers, isLive, title, subtitle, imageAddress, startSeconds }: CastMedia,
  sessionId: string,
) {
  return {
    type: 'LOAD',
    sessionId,
    autoplay: true,
    currentTime: startSeconds,
    playbackRate: 1,
    activeTrackIds: [],
    ...(Object.keys(headers).length > 0 && { customData: { headers } }),
    media: {
      contentId: address,
      contentUrl: address,
      streamType: isLive ? 'LIVE' : 'BUFFERED',
      contentType: contentType(address),
      metadata: {
        metadataType: 0,
        title,
        ...(subtitle !== null && { subtitle }),
        images: imageAddress ? [{ url: imageAddress }] : [],
      },
    },
  }
}

function contentType(address: string): string {
  if (address.toLowerCase().includes('.m3u')) return 'application/x-mpegURL'
  const [, extension] = /\.(\w+)$/.exec(URL.parse(address)?.pathname.toLowerCase() ?? '') ?? []
  return filmTypes[extension ?? ''] ?? 'video/mp2t'
}

const filmTypes: Record<string, string> = { mp4: 'video/mp4', mkv: 'video/x-matroska', webm: 'video/webm' }
