import { randomBytes } from 'node:crypto'
import { hasPackets, mostBytesBeforePackets } from '../../core/network/transport_packets.ts'
import { EventEmitter, once } from 'node:events'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { StreamError, streamFailure, streamFailureOf } from '../../core/errors/stream_failure.ts'
import { mayOpen } from '../../core/network/allowed_addresses.ts'
import { isHlsList } from '../../core/network/hls_list.ts'
import { HttpFailure } from '../../core/network/http.ts'
import { mediaPaths, type MediaForm } from '../../core/network/media_paths.ts'
import type { MediaChange, MediaEvent, MediaRequest, MediaTrack } from '../../platform/contracts.ts'
import { refuse } from '../loopback.ts'
import { asTransportStream, isFfmpegInstalled } from './ffmpeg.ts'
import { FilmContent } from './film_content.ts'
import { lengthOf, localFile, RemoteFile } from './film_file.ts'
import { HlsContent } from './hls_content.ts'
import { readPlaylist } from './hls_playlist.ts'
import { LiveContent } from './live_content.ts'
import type { Choice, MediaContent, SessionContext } from './media_content.ts'
import { Pace } from './pace.ts'
import { peek } from './peek.ts'
import { RecordingContent } from './recording_content.ts'
import type { ProviderConnections, ProviderStream } from './provider_connections.ts'
import { addRelief, reliefFor } from './slow_codecs.ts'
import { interlacedAvc } from './track_plan.ts'
import { hasPicture, TransportStreamReader } from './transport_stream.ts'

/** What sessions need of the host. */
export interface SessionServices {
  readonly connections: ProviderConnections
  /** The real path of a file in the program's folder. Fails for all other files. */
  locateFile(path: string): Promise<string>
}

/** How long ffmpeg must have worked before it is started once more after the system has ended it. */
const provenMs = 60_000

/**
 * The most seconds before the first key frame that don't count as buffered. The player leaves them out. If they filled
 * its buffer, it would wait for a picture for ever.
 */
const mostLeadSeconds = 20

const filmName = /\.(mkv|mp4|m4v|mov|avi|webm|flv|wmv|mpe?g|vob|divx)$/i

/** One stream for one player, from the provider's answer to what the browser can play. */
export class MediaSession {
  /** The password in the address that ffmpeg gets for this session, since ffmpeg has no cookie. */
  readonly secret = randomBytes(16).toString('hex')
  readonly #services: SessionServices
  readonly #context: SessionContext
  readonly #stream: ProviderStream
  readonly #decodes: string[]
  readonly #player = new EventEmitter()
  readonly #opened = Promise.withResolvers<void>()
  #content: MediaContent | null = null
  #choice: Choice = { audio: null, subtitle: null, atSeconds: 0 }
  /** The form in which the page was last told to play the content. */
  #form: MediaForm | null = null
  #sending = new AbortController()
  #playedSeconds = 0
  /** When the system last ended ffmpeg, by `performance.now()`. */
  #killedAt = -Infinity
  /** A sound track that was left out, until the page is told. */
  #silenced: MediaTrack | null = null

  constructor(
    services: SessionServices,
    port: number,
    request: MediaRequest,
    tell: (event: MediaEvent) => void,
    signal: AbortSignal,
  ) {
    this.#services = services
    this.#stream = services.connections.use(request.address, request.headers, signal, {
      displaced: (failure) => tell({ type: 'failed', failure }),
    })
    this.#decodes = [...request.decodes]
    this.#context = {
      request: { ...request, decodes: this.#decodes },
      client: this.#stream.client,
      ownAddress: `http://ffmpeg:${this.secret}@127.0.0.1:${port}/`,
      signal,
      tell,
      announce: () => {
        if (this.#content!.present(this.#choice).form !== this.#form) this.#announce()
      },
    }
  }

  async open() {
    try {
      const [content, canConvert] = await Promise.all([this.#recognise(), isFfmpegInstalled()])
      if (!canConvert || reliefFor(interlacedAvc).level > 0) this.#decodes.push(interlacedAvc)
      this.#content = content
      await this.#content.examine()
      this.#announce()
    } catch (error) {
      this.#tellFailure(error)
    }
    this.#opened.resolve()
  }

  change({ audio, subtitle, atSeconds, isRefused = this.#choice.isRefused }: MediaChange) {
    this.#sending.abort()
    this.#choice = {
      audio: audio ?? this.#choice.audio,
      subtitle: subtitle === undefined ? this.#choice.subtitle : subtitle,
      atSeconds,
      isRefused,
      isSilent: audio === undefined && this.#choice.isSilent,
    }
    this.#content?.goBackTo(this.#playedSeconds)
    if (this.#content) this.#announce()
  }

  takePlayed(seconds: number): Record<string, number> {
    this.#playedSeconds = seconds
    this.#player.emit('moved')
    return this.#content?.bitrates() ?? {}
  }

  async answer(request: IncomingMessage, response: ServerResponse, address: URL) {
    const closed = new AbortController()
    response.once('close', () => closed.abort())
    const isStream = address.pathname.endsWith(`/${mediaPaths.transportStream}`)
    // Waits until the session is open: the page asks for a transport stream before it knows whether there is one.
    if (isStream) await this.#opened.promise
    const content = this.#content
    if (!content || (isStream && this.#form !== 'transportStream')) return refuse(response, 404)
    try {
      if (isStream) await this.#sendStream(response, closed.signal)
      else await content.serve(request, response, address, closed.signal)
    } catch (error) {
      if (closed.signal.aborted) return
      const { kind, httpStatus } = streamFailureOf(error, 'network')
      // The page isn't told of failures in an HLS stream: hls.js tries again by itself, and reports when it gives up.
      // It finds the reason in the status text.
      if (!(content instanceof HlsContent)) this.#tellFailure(error)
      if (response.headersSent) response.destroy()
      else response.writeHead(httpStatus ?? 502, kind).end()
    }
  }

  async #recognise(): Promise<MediaContent> {
    const context = this.#context
    const { address } = context.request
    const [, path] = /^file:\/\/(.+)$/.exec(address) ?? []
    if (path) {
      const real = await this.#services.locateFile(path)
      const { size } = await stat(real)
      return (await RecordingContent.open(context, real, size)) ?? new FilmContent(context, localFile(real, size))
    }
    if (mayOpen('ffmpeg', address)) {
      return new LiveContent(context, await this.#stream.open(() => begun(asTransportStream(address, context.signal))))
    }
    if (!mayOpen('host', address)) throw new StreamError(streamFailure('address', 'an address of an unknown kind'))

    const stopping = new AbortController()
    const open = async (headers = {}) => peek(await context.client({ url: address, headers, signal: stopping.signal }))
    // Asks for a film as a range: the answer tells whether it can be read from any place. Some providers tell a film's
    // length only in such an answer.
    const isFilm = filmName.test(new URL(address).pathname)
    let { start, answer } = await open(isFilm ? { Range: 'bytes=0-' } : {}).catch((error: unknown) => {
      if (!(error instanceof StreamError) || error.failure.httpStatus !== 416) throw error
      return open()
    })
    if (start.length === 0) throw new StreamError(streamFailure('ended', 'the provider sent nothing'))
    if (isHlsList(start.toString())) return new HlsContent(context, await readPlaylist(answer))
    const size = lengthOf(answer)
    if (size === Infinity && start.toString('latin1', 0, 3) === 'FLV') {
      return new LiveContent(context, asTransportStream(answer.body, context.signal))
    }
    // Radio stations are endless, like live television, but aren't searched for packets, which would take long.
    const isRadio = size === Infinity && /^audio|ogg/.test(answer.headers['content-type'] ?? '')
    if (size === Infinity && !isRadio) {
      ;({ start, answer } = await peek(answer, (start) => hasPackets(start) || start.length > mostBytesBeforePackets))
    }
    if (size === Infinity && hasPackets(start)) return new LiveContent(context, answer.body)
    // Some providers answer with the whole film at first, but say that they know ranges.
    const hasRanges = answer.status === 206 || !/^(none)?$/i.test(answer.headers['accept-ranges'] ?? '')
    const isSequential = size === Infinity || (isFilm && !hasRanges)
    const file = new RemoteFile(context.client, address, size, answer, stopping, isSequential)
    return new FilmContent(context, file, isRadio)
  }

  #announce() {
    const presentation = this.#content!.present(this.#choice)
    const { form, durationSeconds, reachableSeconds, leftOutSeconds, audio, subtitle } = presentation
    this.#form = form
    this.#context.tell({
      type: 'source',
      form,
      durationSeconds,
      ...(reachableSeconds !== undefined && { reachableSeconds }),
      ...(leftOutSeconds !== undefined && { leftOutSeconds }),
      audio: audio?.id ?? null,
      subtitle: subtitle?.id ?? null,
    })
  }

  /** Sends the stream, at most `bufferSeconds` ahead of what the player has played. */
  async #sendStream(response: ServerResponse, closed: AbortSignal) {
    this.#sending.abort()
    this.#sending = new AbortController()
    const signal = AbortSignal.any([closed, this.#sending.signal, this.#context.signal])
    const { bufferSeconds } = this.#context.request
    this.#playedSeconds = 0
    response.writeHead(200, { 'Content-Type': 'video/mp2t' })
    const pace = new Pace()
    const beginning = new TransportStreamReader(null)
    let leadSeconds = 0
    try {
      for await (const part of this.#content!.stream(this.#choice, signal)) {
        const { bytes, seconds, relief } = part
        if (relief && pace.isTooSlow(part) && addRelief(relief)) {
          // Leaves interlaced H.264 as it is. Stripes are better than a picture that halts, or is small.
          if (relief.codec === interlacedAvc) this.#decodes.push(interlacedAvc)
          this.#content!.goBackTo(this.#playedSeconds)
          return this.#announce()
        }
        if (this.#silenced) this.#context.tell({ type: 'trackDropped', kind: 'audio', mime: this.#silenced.mime })
        this.#silenced = null
        if (!response.write(bytes)) await once(response, 'drain', { signal })
        if (!hasPicture(beginning)) {
          beginning.read(bytes)
          if (!hasPicture(beginning)) leadSeconds = Math.min(seconds, mostLeadSeconds)
        }
        const isFull = () => seconds - leadSeconds - this.#playedSeconds > bufferSeconds
        while (isFull()) await once(this.#player, 'moved', { signal })
        pace.goOn()
      }
      // Tells the end only if nothing follows. After a change of codecs, for instance, the page asks for the rest.
      if (!signal.aborted && (await this.#content!.isOver())) this.#context.tell({ type: 'ended' })
    } catch (error) {
      // Tells the failure before the answer ends. Otherwise the page would take the end for an unknown codec.
      if (!signal.aborted && !this.#convertAgain(error)) this.#tellFailure(error)
    } finally {
      // Ends the answer properly: if the connection broke, the player's library would throw, even after it has stopped.
      response.end()
    }
  }

  /** Starts ffmpeg anew after it has failed, so that the picture goes on. False if that can't help. */
  #convertAgain(error: unknown): boolean {
    if (!(error instanceof StreamError) || error.failure.kind !== 'decode') return false
    if (error.failure.mayPass) {
      const workedMs = performance.now() - this.#killedAt
      this.#killedAt = performance.now()
      if (workedMs < provenMs) return false
    } else if (!this.#leaveOutTrack()) return false
    this.#content!.goBackTo(this.#playedSeconds)
    this.#announce()
    return true
  }

  /** Leaves out the subtitles, or else the sound, as ffmpeg couldn't read a track. False if only the picture is left. */
  #leaveOutTrack(): boolean {
    const { video, audio, subtitle } = this.#content!.present(this.#choice)
    if (!video || !(subtitle ?? audio)) return false
    this.#choice = subtitle ? { ...this.#choice, subtitle: null } : { ...this.#choice, isSilent: true }
    // The page is told of the missing sound only when the picture comes: it may be the picture that ffmpeg can't read.
    if (!subtitle) this.#silenced = audio
    return true
  }

  #tellFailure(error: unknown) {
    if (this.#context.signal.aborted || (error instanceof HttpFailure && error.kind === 'cancelled')) return
    if ((error as Error).name === 'AbortError') return
    this.#context.tell({ type: 'failed', failure: streamFailureOf(error, 'network') })
  }
}

/** Waits for the first piece, and fails with what keeps it from coming. */
async function begun<T>(pieces: AsyncGenerator<T>): Promise<AsyncIterable<T>> {
  const first = await pieces.next()
  return (async function* () {
    if (!first.done) yield first.value
    yield* pieces
  })()
}
