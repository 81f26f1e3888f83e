import { readHlsList, type HlsList, type HlsSegment, type HlsVariant } from '../../../core/network/hls_list.ts'
import type { HttpResponse } from '../../../core/network/http.ts'
import { readText } from '../../../core/network/response_body.ts'
import { pause } from '../../../core/pause.ts'
import { steadyNow } from '../../../core/steady_clock.ts'
import { CaptureFailure, openPart, startOf, writeStream, type Capture } from './capture_parts.ts'

const usualTargetSeconds = 6
const leastPauseSeconds = 1
const mostPauseSeconds = 10
/** Players show what was on so long ago, and with that the user begins. It also covers what isn't sure about times. */
const leadSeconds = 30
/** A segment that is refused as often is missing, if the provider has the newest one. */
const mostRefusals = 3

/** Writes one segment of a live playlist after another. Their numbers last through breaks of the connection. */
export class HlsCapture {
  readonly #capture: Capture
  /** Number of the segment to come; none before the first. */
  #next: number | null = null
  /** How often in a row segments were refused. */
  #refusals = 0
  /** What comes after the end of a list begins anew. */
  #isOver = false

  constructor(capture: Capture) {
    this.#capture = capture
  }

  get isFollowing(): boolean {
    return this.#next !== null
  }

  /**
   * True when the stream is over, or its encoder just begins anew, false when the signal has aborted. Fails when something
   * can't be fetched.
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
    // It tells nothing, not even its number. Another server may have more.
    if (list.segments.length === 0 && !list.isComplete) throw new Error('an empty list')
    const addresses = plainSegments(list)
    const number = list.firstNumber
    const end = number + addresses.length
    // A provider that starts anew counts from the beginning. A list that is just old overlaps with what we have.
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
   * The place of the first segment to be written: some channels list their last hours, of which only what is still to be
   * caught is wanted. A film is wanted from its beginning; what has counted for long is a channel, though its list just ends.
   */
  async #findStart({ segments, isComplete, firstNumber }: HlsList, addresses: readonly string[]): Promise<number> {
    const { file, caughtUntil } = this.#capture
    const missingSeconds = Math.max(0, steadyNow() - caughtUntil.getTime()) / 1000
    const first = isComplete && firstNumber <= 1 ? 0 : placeOf(segments, missingSeconds + leadSeconds)
    if (file.bytes === 0) return first
    // Numbers don't tell what an earlier run of the program has caught, or the encoder before it began anew.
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
      await writeStream(this.#capture, await this.#fetch(addresses[place]!), { mayRepeat: false, listed })
      this.#refusals = 0
    } catch (error) {
      if (place === addresses.length - 1) throw error
      this.#endure(error)
      const { body } = await openPart(this.#capture, addresses.at(-1)!)
      await body.cancel()
      note(file.bytes > 0 ? 'partial_gap' : 'started_late')
    }
  }

  /** Fails, too, unless it was one refusal too many. */
  #endure(error: unknown) {
    const { signal } = this.#capture
    if (error instanceof CaptureFailure || signal.aborted || ++this.#refusals < mostRefusals) throw error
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

const secondsFrom = (segments: readonly HlsSegment[], place: number) =>
  segments.slice(place).reduce((sum, { seconds }) => sum + seconds, 0)

/** The segment that was on so long ago; the newest one where none is as new. */
function placeOf(segments: readonly HlsSegment[], secondsAgo: number): number {
  let place = segments.length - 1
  // Some providers say 0.
  for (let left = secondsAgo; place > 0; place--)
    if ((left -= segments[place]!.seconds || usualTargetSeconds) <= 0) break
  return Math.max(0, place)
}

/** Whatever is claimed: before half of the list is gone. */
function pauseMsAfter({ segments }: HlsList, claimedSeconds: number): number {
  const listedSeconds = secondsFrom(segments, 0)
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
