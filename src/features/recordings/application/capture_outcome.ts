import type { RecordingStatus } from '../../../database/records.ts'

/** Why a capture ends before its time. A postponed recording begins anew when it is due. */
export type HaltReason = 'stop' | 'cancel' | 'postpone'

/** What is known of a capture when it ends. */
export interface CaptureEnd {
  /** Null if nobody has ended the capture early. */
  readonly endedBy: HaltReason | null
  /** The size of the file, even if it can't be played. */
  readonly bytes: number
  /** The code of what made it impossible to go on, such as a full disk. */
  readonly failure: string | null
  /** The code to store if something was recorded, but not all of it. */
  readonly whyPartial: string | null
  /** The code to store if nothing was recorded. Null if the provider hadn't answered yet. */
  readonly whyEmpty: string | null
}

/**
 * The status and the code that a recording's row keeps for the user, who sees a completed one with a code as partial.
 * `usableBytes`: how much can be played.
 */
export function outcomeOf(end: CaptureEnd, usableBytes: number): [status: RecordingStatus, code: string | null] {
  const { endedBy, bytes, failure, whyPartial, whyEmpty } = end
  if (failure) return ['failed', failure]
  if (endedBy === 'cancel') return ['cancelled', null]
  // A recording that the user stops before anything could come is cancelled, not failed.
  if (endedBy === 'stop' && bytes === 0 && whyEmpty === null) return ['cancelled', null]
  return usableBytes > 0 ? ['completed', whyPartial] : ['failed', whyEmpty ?? 'failure_unusable_media']
}
