import { readHlsList, type HlsList, type HlsVariant } from '../../../core/network/hls_list.ts'
import type { HttpResponse } from '../../../core/network/http.ts'
import { readText } from '../../../core/network/response_body.ts'
import { pause } from '../../../core/pause.ts'
import { CaptureFailure, openPart, writeStream, type Capture } from './capture_parts.ts'

const usualTargetSeconds = 6
const leastPauseSeconds = 1
const mostPauseSeconds = 10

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
    const { limits, signal } = this.#capture
    const read = async (answer: HttpResponse) =>
      readHlsList(await readText(answer, limits.mostPlaylistBytes), answer.url)
    let askedAt = performance.now()
    let list = await read(first)
    const variant = bestVariant(list)
    if (variant) list = await read(await openPart(this.#capture, variant))
    const address = variant ?? first.url
    let targetSeconds = usualTargetSeconds
    for (;;) {
      const hasNew = await this.#writeNew(list)
      if (list.isComplete || signal.aborted) return !signal.aborted
      targetSeconds = list.targetSeconds ?? targetSeconds
      // Counted from the last request: on a slow line the next segment is there already.
      const nextAt = askedAt + pauseMsAfter(list, hasNew ? targetSeconds : targetSeconds / 2)
      await pause(Math.max(0, nextAt - performance.now()), signal)
      if (signal.aborted) return false
      askedAt = performance.now()
      list = await read(await openPart(this.#capture, address))
    }
  }

  /** False when there was nothing to write. */
  async #writeNew(list: HlsList): Promise<boolean> {
    const addresses = plainSegments(list)
    const number = list.firstNumber
    const end = number + addresses.length
    // A provider that starts anew counts from the beginning. A list that is just old overlaps with what we have.
    const isAnew = this.#next !== null && end < this.#next - addresses.length
    // Numbers tell what we have, but not what an earlier run of the program had.
    let mayRepeat = this.#next === null && this.#capture.file.bytes > 0
    const wanted = isAnew ? number : (this.#next ?? number)
    if (isAnew || number > wanted) this.#capture.note('partial_gap')
    this.#next = Math.max(number, wanted)
    const hasNew = this.#next < end
    for (; this.#next < end; this.#next++) {
      const place = this.#next - number
      const segment = await this.#fetch(addresses[place]!)
      await writeStream(this.#capture, segment, { mayRepeat, seconds: list.segments[place]!.seconds })
      mayRepeat = false
    }
    return hasNew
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

/** Whatever is claimed: before half of the list is gone. */
function pauseMsAfter({ segments }: HlsList, claimedSeconds: number): number {
  const listedSeconds = segments.reduce((sum, { seconds }) => sum + seconds, 0)
  const seconds = Math.min(claimedSeconds, listedSeconds / 2 || mostPauseSeconds, mostPauseSeconds)
  return Math.max(seconds, leastPauseSeconds) * 1000
}

/** The addresses of the segments. Fails with `CaptureFailure` where they can't just be put one after another. */
export function plainSegments({ segments }: HlsList): string[] {
  if (segments.some(({ key }) => key)) throw new CaptureFailure('failure_hls_encrypted')
  if (segments.some(({ hasHead, bytes }) => hasHead || bytes))
    throw new CaptureFailure('failure_hls_unsupported_format')
  return segments.map(({ address }) => address)
}

/** The best variant's address, or none where the list is one of segments. */
export function bestVariant({ variants, renditions }: HlsList): string | null {
  if (variants.length === 0) return null
  // Recorded alone, it would be silent.
  const isSilent = ({ soundGroup }: HlsVariant) => {
    const sounds = renditions.filter(({ type, group }) => type === 'AUDIO' && group === soundGroup)
    return sounds.length > 0 && sounds.every(({ address }) => address)
  }
  const [best] = variants.filter((variant) => !isSilent(variant)).sort((a, b) => b.bandwidth - a.bandwidth)
  if (!best) throw new CaptureFailure('failure_hls_unsupported_format')
  return best.address
}
