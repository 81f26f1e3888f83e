import { countsAnew, placeOfSegment, type HlsList, type HlsSegment } from '../../core/network/hls_list.ts'
import { pause } from '../../core/pause.ts'

/** How many segments before the end of a live playlist we begin, as players do. */
const segmentsBehind = 3
const leastPauseMs = 1000

/**
 * How long a provider may refuse lists and segments before the channel counts as gone. A single segment may be missing,
 * and the next one comes only after the time that a segment lasts.
 */
export const mostRefusedMs = (list: HlsList | null) => Math.max(4000, (list?.targetSeconds ?? 0) * 1500)

/**
 * The segments of a live playlist, one after the other, for as long as the channel is on. Refused playlists and
 * segments are skipped, but a refusal is thrown if no segment has come for some seconds.
 */
export async function* liveSegments(
  readList: () => Promise<HlsList>,
  read: (segment: HlsSegment) => AsyncIterable<Uint8Array>,
  signal: AbortSignal,
): AsyncGenerator<Uint8Array> {
  let list: HlsList | null = null
  /** The number of the next segment, or null before the first. */
  let next: number | null = null
  /** The last segment, which is looked for in the playlist after a provider has changed its numbers. */
  let last: HlsSegment | null = null
  /** The time of the first refusal after the last segment that came, or null if nothing was refused since. */
  let refusedAt: number | null = null
  const endure = (refusal: unknown) => {
    refusedAt ??= performance.now()
    if (signal.aborted || performance.now() - refusedAt > mostRefusedMs(list)) throw refusal
  }
  while (!signal.aborted) {
    const askedAt = performance.now()
    let hasNew = false
    try {
      list = await readList()
    } catch (refusal) {
      endure(refusal)
    }
    if (!list) {
      await pause(leastPauseMs, signal)
      continue
    }
    const { segments, firstNumber, isComplete, targetSeconds } = list
    const end = firstNumber + segments.length
    if (next === null || next < firstNumber || countsAnew(list, next)) {
      // The last segment may be listed under another number, since each server of a provider may count for itself.
      const known = last ? placeOfSegment(list, last.address, last.bytes?.start ?? 0) : -1
      if (known >= 0) next = firstNumber + known + 1
      else if (next === null || next > firstNumber) next = end - segmentsBehind
    }
    for (next = Math.max(next, firstNumber); next < end; next++) {
      const segment = segments[next - firstNumber]!
      let hasBegun = false
      try {
        for await (const chunk of read(segment)) {
          hasBegun = true
          yield chunk
        }
        refusedAt = null
        hasNew = true
      } catch (refusal) {
        endure(refusal)
        // Some providers list the newest segment before it is there. It is asked for again.
        if (!hasBegun && next === end - 1) break
      }
      last = segment
    }
    if (isComplete && next >= end) return
    const pauseMs = Math.max(leastPauseMs, (targetSeconds ?? 0) * (hasNew ? 1000 : 500))
    await pause(askedAt + pauseMs - performance.now(), signal)
  }
}
