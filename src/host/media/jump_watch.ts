import { placeOfSegment, type HlsList } from '../../core/network/hls_list.ts'
import type { TransportStreamReader } from './transport_stream.ts'

/**
 * The least difference between the times of two successive segments that counts as a jump. A smaller one may only mean
 * that a segment was asked for again.
 */
const leastJumpSeconds = 30

/** Finds jumps of a channel's time that its playlist doesn't announce. */
export class JumpWatch {
  /** The number of the segment that came last, and the time stamp at its end. */
  #last: { number: number; endSeconds: number } | null = null

  /** Whether the time has jumped between the last segment and this one, which was just read. */
  isJump(
    list: HlsList,
    address: string,
    firstByte: number,
    { startSeconds, seconds }: Pick<TransportStreamReader, 'startSeconds' | 'seconds'>,
  ): boolean {
    const place = placeOfSegment(list, address, firstByte)
    if (startSeconds === null || list.isComplete || place < 0) return false
    const number = list.firstNumber + place
    const last = this.#last ?? { number, endSeconds: startSeconds }
    this.#last = { number, endSeconds: startSeconds + seconds }
    // After a pause, the playlist may no longer list segments that the player never got. The time that they last is no
    // jump.
    const leftOutSeconds = Math.max(0, number - last.number - 1) * (list.targetSeconds ?? list.segments[place]!.seconds)
    const isEven = Math.abs(startSeconds - last.endSeconds) < leastJumpSeconds + leftOutSeconds
    return !isEven && !list.segments.some(({ isBreak }) => isBreak)
  }
}
