import { createDecipheriv, type Decipheriv } from 'node:crypto'
import { StreamError, streamFailure } from '../../core/errors/stream_failure.ts'
import { placeOfSegment, type HlsList, type HlsSegment } from '../../core/network/hls_list.ts'
import type { HttpResponse } from '../../core/network/http.ts'
import { readBytes } from '../../core/network/response_body.ts'
import { lengthOf } from './film_file.ts'
import { bestVariantPlace, isProtected, readPlaylist } from './hls_playlist.ts'
import type { SessionContext } from './media_content.ts'
import { peek } from './peek.ts'

/** How long a segment must have been loading before we conclude from its speed how long the rest will take. */
const leastMeasuredMs = 1500
/** The length of a key for AES-128. Whatever else is fetched is longer. */
export const keyBytes = 16
/** For each provider whose line was too slow for a variant: how fast it was, and when. */
const slowLines = new Map<string, { readonly bitsPerSecond: number; readonly atMs: number }>()
/** How long a line counts as slow after its speed was measured. */
const slowLineMs = 10 * 60_000

/** An HLS stream at the provider: its playlists, keys and segments, and which variant our line can carry. */
export class HlsSource {
  /** The playlist with which the session was opened. It lists either variants or segments. */
  readonly main: HlsList
  /** The index and the playlist of the variant that plays. Without variants, 0 and the playlist itself. */
  current: { place: number; list: HlsList }
  /** How long we have waited for the provider. */
  waitedMs = 0
  /**
   * All playlists as they were last read, by the addresses that were asked for. These work for longer than the ones to
   * which they redirect.
   */
  readonly playlists = new Map<string, HlsList>()
  readonly #context: SessionContext
  readonly #keys = new Map<string, Buffer>()

  constructor(context: SessionContext, main: HlsList) {
    this.#context = context
    this.main = main
    this.current = { place: 0, list: main }
  }

  /** The addresses of playlists with sound that isn't in the segments of the picture. */
  get soundAddresses(): readonly string[] {
    return this.main.renditions.flatMap(({ type, address }) => (type === 'AUDIO' && address) || [])
  }

  /** Stores a playlist that was read for the player. */
  store(url: string, list: HlsList) {
    const { variants } = this.main
    // Several variants may share an address, and differ in their sound.
    const isCurrent = variants[this.current.place]?.address === url
    const place = isCurrent ? this.current.place : variants.findIndex(({ address }) => address === url)
    // Any other playlist beside those of the variants holds only sound, and never becomes the current one.
    if (place >= 0 || variants.length === 0) this.current = { place: Math.max(place, 0), list }
    this.playlists.set(url, list)
  }

  /** Chooses the best variant for ffmpeg, which doesn't change it by itself. */
  async chooseBest() {
    const { place, list } = this.current
    const best = this.#bestPlace()
    if (this.main.variants[best]?.address && (list === this.main || place !== best)) await this.readBest()
    if (isProtected(this.current.list)) throw new StreamError(streamFailure('protected', 'its keys need a licence'))
  }

  /** Reads the playlist of the best variant. */
  async readBest(): Promise<HlsList> {
    const { client, request, signal } = this.#context
    const place = this.#bestPlace()
    const url = this.main.variants[place]?.address ?? request.address
    const list = await readPlaylist(await client({ url, signal }))
    this.current = { place, list }
    this.playlists.set(url, list)
    return list
  }

  /** Reads a segment of a channel, and decrypts it. */
  async *readSegment({ address: url, bytes, key }: HlsSegment): AsyncGenerator<Uint8Array> {
    const { client, signal } = this.#context
    if (key && !this.#keys.has(key.address)) {
      this.#keys.set(key.address, Buffer.from(await readBytes(await client({ url: key.address, signal }), keyBytes)))
    }
    const headers = bytes ? { Range: `bytes=${bytes.start}-${bytes.start + bytes.length - 1}` } : undefined
    const answer = await client({ url, headers, signal })
    const firstByte = bytes?.start ?? 0
    const decipher = this.decipherFor(url, firstByte)
    for await (const chunk of this.measure(answer, url, firstByte)) yield decipher?.update(chunk) ?? chunk
    if (decipher) yield decipher.final()
  }

  /** Asks for a file that the playlists name. Also returns its beginning, and remembers it if it is a key. */
  async fetch(url: string, range: string | undefined, signal: AbortSignal) {
    // Leaves out "bytes=0-", which ffmpeg sends with every request: some providers answer oddly to that.
    const headers = range && range !== 'bytes=0-' ? { Range: range } : undefined
    const askedAt = performance.now()
    const asked = this.#context.client({ url, headers, signal }).then((answer) => peek(answer))
    const peeked = await asked.finally(() => (this.waitedMs += performance.now() - askedAt))
    if (peeked.start.length === keyBytes) this.#keys.set(url, peeked.start)
    return peeked
  }

  /**
   * Passes on a segment while it arrives. If it takes longer to come than to play, the line counts as slow, and
   * `onWorse` is called once a lower variant is the best.
   */
  async *measure(answer: HttpResponse, url: string, firstByte: number, onWorse = () => {}): AsyncGenerator<Uint8Array> {
    const { list } = this.current
    const segment = list.segments[placeOfSegment(list, url, firstByte)]
    // For a segment that is part of a file, the answer may tell the length of the whole file.
    const size = segment?.bytes?.length ?? lengthOf(answer)
    let [awaitedAt, waitedMs, got] = [performance.now(), 0, 0]
    for await (const chunk of answer.body) {
      const passedMs = performance.now() - awaitedAt
      waitedMs += passedMs
      this.waitedMs += passedMs
      got += chunk.length
      const neededMs = size === Infinity ? waitedMs : (waitedMs / got) * size
      if (segment && waitedMs >= leastMeasuredMs && neededMs >= segment.seconds * 1000) {
        slowLines.set(this.#origin, { bitsPerSecond: (got * 8000) / waitedMs, atMs: performance.now() })
        if (this.#bestPlace() !== this.current.place) onWorse()
      }
      yield chunk
      awaitedAt = performance.now()
    }
  }

  /** The decipher for a segment, or null if that needs none or its key isn't known. */
  decipherFor(segment: string, firstByte: number): Decipheriv | null {
    for (const list of this.playlists.values()) {
      const place = placeOfSegment(list, segment, firstByte)
      const { method, address = '', iv } = list.segments[place]?.key ?? {}
      const key = this.#keys.get(address)
      if (!key || method !== 'AES-128') continue
      const start = (iv ?? (list.firstNumber + place).toString(16)).padStart(32, '0').slice(-32)
      return createDecipheriv('aes-128-cbc', key, Buffer.from(start, 'hex'))
    }
    return null
  }

  #bestPlace() {
    const line = slowLines.get(this.#origin)
    const isSlow = line !== undefined && performance.now() - line.atMs < slowLineMs
    return bestVariantPlace(this.main, isSlow ? line.bitsPerSecond : Infinity)
  }

  get #origin() {
    return new URL(this.#context.request.address).origin
  }
}
