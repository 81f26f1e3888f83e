import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { answer, refusal, type Answer } from './answer.ts'
import { Assets, keyFrameSeconds, type AssetName } from './assets.ts'
import type { Catalogue } from './catalogue.ts'
import { converted } from './converted.ts'
import { LoopedStream } from './looped_stream.ts'

/** What a channel sends, by the last digit of its number. Channels with other digits send H.264 with AAC. */
const channelAssets: Record<number, AssetName> = { 2: 'ac3', 4: 'hevc', 6: 'tracks', 8: 'mpeg2' }

/** How much of a channel a client gets at once when it opens the channel. */
const burstSeconds = 5
const segmentSeconds = 2 * keyFrameSeconds
const segmentsInPlaylist = 6

/** Live channels, the archive and films. */
export class Media {
  readonly #catalogue: Catalogue
  readonly #assets = new Assets()
  readonly #streams = new Map<AssetName, Promise<LoopedStream>>()
  // Acts as if thirty seconds had been sent already, so that HLS lists have segments. These are two whole rounds of the
  // loop, and the next round begins right now.
  readonly #startedAt = performance.now() - 8 * segmentSeconds * 1000

  constructor(catalogue: Catalogue) {
    this.#catalogue = catalogue
  }

  close() {
    this.#assets.close()
  }

  async channel(id: number, signal: AbortSignal): Promise<Answer> {
    if (!this.#hasChannel(id)) return refusal(404, 'No such channel')
    const stream = await this.#streamOf(id)
    return answer('video/mp2t', stream.play(this.#now() - burstSeconds, this.#now, signal))
  }

  /** Sends a live channel in Flash's container. */
  async flv(id: number, signal: AbortSignal): Promise<Answer> {
    const { body, ...head } = await this.channel(id, signal)
    if (head.status !== 200) return { ...head, body }
    return answer('video/x-flv', converted(body, '-f flv', signal))
  }

  /** The sliding window of a live HLS playlist. */
  window(id: number): Answer {
    if (!this.#hasChannel(id)) return refusal(404, 'No such channel')
    const end = this.#finishedSegments()
    const first = end - segmentsInPlaylist
    const segments = Array.from(
      { length: segmentsInPlaylist },
      (_, index) => `#EXTINF:${segmentSeconds.toFixed(3)},\n${id}_${first + index}.ts\n`,
    )
    const head = `#EXTM3U\n#EXT-X-VERSION:3\n#EXT-X-TARGETDURATION:${Math.ceil(segmentSeconds)}\n#EXT-X-MEDIA-SEQUENCE:${first}\n`
    return answer('application/vnd.apple.mpegurl', [head, ...segments], { 'cache-control': 'no-cache' })
  }

  async segment(id: number, number: number): Promise<Answer> {
    const end = this.#finishedSegments()
    if (!this.#hasChannel(id) || number >= end || number < end - 2 * segmentsInPlaylist) {
      return refusal(404, 'No such segment')
    }
    const stream = await this.#streamOf(id)
    const bytes = stream.read(number * segmentSeconds, (number + 1) * segmentSeconds)
    return answer('video/mp2t', [bytes], { 'content-length': bytes.length })
  }

  /** Sends a past programme in its full length: the first seconds at once, the rest at the speed of the clock. */
  async archive(id: number, minutes: number, signal: AbortSignal): Promise<Answer> {
    if (!this.#hasChannel(id) || this.#catalogue.channel(id).archiveDays === 0) return refusal(404, 'No archive')
    const stream = await this.#streamOf(id)
    const openedAt = performance.now()
    const now = () => burstSeconds + (performance.now() - openedAt) / 1000
    return answer('video/mp2t', stream.play(0, now, signal, minutes * 60))
  }

  async film(id: number, extension: 'mp4' | 'mkv', range: string | undefined): Promise<Answer> {
    const path = await this.#assets.get(extension === 'mp4' && id % 10 === 9 ? 'lateIndex' : extension)
    const { size } = await stat(path)
    const type = extension === 'mp4' ? 'video/mp4' : 'video/x-matroska'
    const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(range ?? '') ?? []
    const isPart = from !== '' || to !== ''
    // `bytes=-500` asks for the last 500.
    const start = from === '' && isPart ? Math.max(0, size - Number(to)) : Number(from)
    const end = from === '' || to === '' ? size - 1 : Math.min(Number(to), size - 1)
    if (start > end) return refusal(416, 'No such range', { 'content-range': `bytes */${size}` })
    // The file is opened only when the body is read, which never happens after a HEAD request.
    async function* body() {
      yield* createReadStream(path, { start, end })
    }
    const headers = { 'accept-ranges': 'bytes', 'content-length': end - start + 1 }
    if (!isPart) return answer(type, body(), headers)
    return { ...answer(type, body(), { ...headers, 'content-range': `bytes ${start}-${end}/${size}` }), status: 206 }
  }

  #now = () => (performance.now() - this.#startedAt) / 1000

  #finishedSegments() {
    return Math.floor(this.#now() / segmentSeconds)
  }

  #hasChannel(id: number) {
    return id >= 1 && id <= this.#catalogue.size.channels
  }

  #streamOf(id: number) {
    const name = channelAssets[id % 10] ?? 'h264'
    const stream = this.#streams.get(name) ?? this.#assets.get(name).then((path) => LoopedStream.open(path))
    this.#streams.set(name, stream)
    return stream
  }
}
