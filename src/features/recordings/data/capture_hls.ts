import { readHlsList, type HlsList, type HlsSegment, type HlsVariant } from '../../../core/network/hls_list.ts'
import type { HttpResponse } from '../../../core/network/http.ts'
import { readText } from '../../../core/network/response_body.ts'
import { pause } from '../../../core/pause.ts'
import { steadyNow } from '../../../core/steady_clock.ts'
import { CaptureFailure, openPart, startOf, writeStream, type StreamToCapture } from './capture_parts.ts'

const usualTargetSeconds = 6
const leastPauseSeconds = 1
const mostPauseSeconds = 10
/**
 * How long before the present a recording begins. Players show a stream that late, so the recording has what the user
 * sees. The early start also makes up for inexact times in the list.
 */
const leadSeconds = 30
/** A segment that is refused this often is skipped, if the provider does send the newest segment. */
const mostRefusals = 3

/** Writes a live playlist's segments. Their numbers tell where to go on after the connection has broken. */
export class HlsCapture {
  readonly #capture: StreamToCapture
  /** The number of the next segment to write, or null before the first. */
  #next: number | null = null
  /** How many requests for segments were refused, one after another. */
  #refusals = 0
  /** Whether the stream was over when its list was last read. Segments that follow nevertheless are counted anew. */
  #isOver = false

  constructor(capture: StreamToCapture) {
    this.#capture = capture
  }

  get isFollowing(): boolean {
    return this.#next !== null
  }

  /**
   * Writes segments until the list says that the stream is over, or the signal aborts. True if it is over, though that
   * may only be an encoder that begins anew. Fails if something can't be fetched.
   */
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
      this.#isOver = list.isComplete
      if (list.isComplete || signal.aborted) return !signal.aborted
      targetSeconds = list.targetSeconds ?? targetSeconds
      // The pause counts from the last request for the list: on a slow line, the next segment is there by the time that
      // this one is written.
      const nextAt = askedAt + pauseMsAfter(list, hasNew ? targetSeconds : targetSeconds / 2)
      await pause(Math.max(0, nextAt - performance.now()), signal)
      if (signal.aborted) return false
      askedAt = performance.now()
      list = await read(await openPart(this.#capture, address))
    }
  }

  /** Writes the segments that are new in the list. False if there were none. */
  async #writeNew(list: HlsList): Promise<boolean> {
    // Fails, so that the stream is asked for anew: an empty list doesn't even tell the next number, and another server
    // of the provider may have a better one.
    if (list.segments.length === 0 && !list.isComplete) throw new Error('an empty list')
    const addresses = plainSegments(list)
    const number = list.firstNumber
    const end = number + addresses.length
    // Much lower numbers mean that the encoder has begun anew. Slightly lower ones are those of an outdated list.
    const isAnew = this.#next !== null && end < this.#next - (this.#isOver ? 0 : addresses.length)
    if (isAnew || (this.#next !== null && number > this.#next)) this.#capture.note('partial_gap')
    const first = this.#next === null || isAnew ? number + (await this.#findStart(list, addresses)) : this.#next
    this.#next = Math.max(number, first)
    const hasNew = this.#next < end
    const listedAt = steadyNow()
    let secondsLeft = secondsFrom(list.segments, this.#next - number)
    for (; this.#next < end; this.#next++) {
      const place = this.#next - number
      const { seconds } = list.segments[place]!
      secondsLeft -= seconds
      await this.#write(addresses, place, { at: listedAt - secondsLeft * 1000, seconds })
    }
    return hasNew
  }

  /**
   * The index of the first segment to write. Some channels list their last hours, of which only the part that is still
   * missing is wanted. A film is wanted from its beginning: its list is complete and counts from 0 or 1.
   */
  async #findStart({ segments, isComplete, firstNumber }: HlsList, addresses: readonly string[]): Promise<number> {
    const { file, caughtUntil } = this.#capture
    const missingSeconds = Math.max(0, steadyNow() - caughtUntil.getTime()) / 1000
    const first = isComplete && firstNumber <= 1 ? 0 : placeOf(segments, missingSeconds + leadSeconds)
    if (file.bytes === 0) return first
    // Numbers don't tell what the file has from an earlier run of the program, or from before the encoder began anew.
    // So the segments' content is compared with the file.
    for (let place = placeOf(segments, missingSeconds - leadSeconds); place >= first; place--) {
      try {
        const start = await startOf(await openPart(this.#capture, addresses[place]!))
        if (await file.rejoin(start)) return place
      } catch (error) {
        this.#endure(error)
      }
    }
    return first
  }

  async #write(addresses: readonly string[], place: number, listed: { at: number; seconds: number }) {
    const { file, note } = this.#capture
    try {
      await writeStream(this.#capture, await this.#fetch(addresses[place]!), { listed })
      this.#refusals = 0
    } catch (error) {
      if (place === addresses.length - 1) throw error
      this.#endure(error)
      const { body } = await openPart(this.#capture, addresses.at(-1)!)
      await body.cancel()
      note(file.bytes > 0 ? 'partial_gap' : 'started_late')
    }
  }

  /**
   * Rethrows the error, so that the segment is asked for again. After `mostRefusals` it returns, and the segment is
   * skipped.
   */
  #endure(error: unknown) {
    const { signal } = this.#capture
    if (error instanceof CaptureFailure || signal.aborted || ++this.#refusals < mostRefusals) throw error
  }

  /** Fetches a segment as a whole. Otherwise half of it would stand in the file when the connection breaks. */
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

const secondsFrom = (segments: readonly HlsSegment[], place: number) =>
  segments.slice(place).reduce((sum, { seconds }) => sum + seconds, 0)

/** The index of the segment that was on `secondsAgo`, or of the first one if the list doesn't reach back so far. */
function placeOf(segments: readonly HlsSegment[], secondsAgo: number): number {
  let place = segments.length - 1
  // Some providers give 0 as the duration.
  for (let left = secondsAgo; place > 0; place--)
    if ((left -= segments[place]!.seconds || usualTargetSeconds) <= 0) break
  return Math.max(0, place)
}

/** The pause until the list is read again: `claimedSeconds`, but at most half of what the listed segments last. */
function pauseMsAfter({ segments }: HlsList, claimedSeconds: number): number {
  const listedSeconds = secondsFrom(segments, 0)
  const seconds = Math.min(claimedSeconds, listedSeconds / 2 || mostPauseSeconds, mostPauseSeconds)
  return Math.max(seconds, leastPauseSeconds) * 1000
}

/** The addresses of the segments. Fails with `CaptureFailure` if the segments can't simply be joined. */
export function plainSegments({ segments }: HlsList): string[] {
  if (segments.some(({ key }) => key)) throw new CaptureFailure('failure_hls_encrypted')
  if (segments.some(({ hasHead, bytes }) => hasHead || bytes))
    throw new CaptureFailure('failure_hls_unsupported_format')
  return segments.map(({ address }) => address)
}

/** The address of the best variant, or null if the list has segments itself. */
export function bestVariant({ variants, renditions }: HlsList): string | null {
  if (variants.length === 0) return null
  // Whether a variant's sound has a playlist of its own. The recording of such a variant would have no sound.
  const isSilent = ({ soundGroup }: HlsVariant) => {
    const sounds = renditions.filter(({ type, group }) => type === 'AUDIO' && group === soundGroup)
    return sounds.length > 0 && sounds.every(({ address }) => address)
  }
  const [best] = variants.filter((variant) => !isSilent(variant)).sort((a, b) => b.bandwidth - a.bandwidth)
  if (!best) throw new CaptureFailure('failure_hls_unsupported_format')
  return best.address
}
