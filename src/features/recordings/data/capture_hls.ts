import type { HttpResponse } from '../../../core/network/http.ts'
import { readText } from '../../../core/network/response_body.ts'
import { pause } from '../../../core/pause.ts'
import { openPart, writeStream, type Capture } from './capture_parts.ts'
import { bestVariant, readMediaPlaylist, type MediaPlaylist } from './hls_lists.ts'

const usualTargetSeconds = 6

/** Writes one segment of a live playlist after another. Their numbers last through breaks of the connection. */
export class HlsCapture {
  readonly #capture: Capture
  /** Number of the segment to come; none before the first. */
  #next: number | null = null

  constructor(capture: Capture) {
    this.#capture = capture
  }

  get isFollowing(): boolean {
    return this.#next !== null
  }

  /** True when the stream is over, false when the signal has aborted. Fails when something can't be fetched. */
  async follow(first: HttpResponse): Promise<boolean> {
    const { address, limits, signal } = this.#capture
    const read = (answer: HttpResponse) => readText(answer, limits.mostPlaylistBytes)
    let text = await read(first)
    const variant = bestVariant(text)
    if (variant) text = await read(await openPart(this.#capture, variant))
    let targetSeconds = usualTargetSeconds
    for (;;) {
      const playlist = readMediaPlaylist(text)
      await this.#writeNew(playlist)
      if (playlist.isComplete || signal.aborted) return !signal.aborted
      targetSeconds = playlist.targetSeconds ?? targetSeconds
      await pause(targetSeconds * 1000, signal)
      if (signal.aborted) return false
      text = await read(await openPart(this.#capture, variant ?? address))
    }
  }

  async #writeNew({ number, addresses }: MediaPlaylist) {
    const end = number + addresses.length
    // A provider that starts anew counts from the beginning. A list that is just old overlaps with what we have.
    const isAnew = this.#next !== null && end < this.#next - addresses.length
    const wanted = isAnew ? number : (this.#next ?? number)
    if (isAnew || number > wanted) this.#capture.note('partial_gap')
    this.#next = Math.max(number, wanted)
    for (const address of addresses.slice(this.#next - number)) {
      await writeStream(this.#capture, await this.#fetch(address))
      this.#next++
    }
  }

  /** Whole, or half a segment would stand in the file when the connection breaks. */
  async #fetch(address: string): Promise<Uint8Array[]> {
    const { body } = await openPart(this.#capture, address)
    const chunks: Uint8Array[] = []
    let bytes = 0
    for await (const chunk of body) {
      chunks.push(chunk)
      bytes += chunk.length
      if (bytes > this.#capture.limits.mostSegmentBytes) throw new Error('a segment is too large')
    }
    return chunks
  }
}
