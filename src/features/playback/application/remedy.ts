import { failureTable } from '../../../core/errors/failure_table.ts'
import type { StreamFailure } from '../../../core/errors/stream_failure.ts'

/** What the player does about a failure. */
export type Remedy = 'tell' | 'reportMissing' | 'openAgain' | 'waitForRecovery' | 'reconnect' | 'giveUp'

/** `transient`: of a decoder; `frozen`: the picture stands still while the sound goes on. */
type Hiccup = 'transient' | 'frozen'

/**
 * Some failures go away when the stream is opened once more. Each sort gets one such try, and another once the stream has
 * played well again or the user opens anew.
 */
export class SecondChances {
  readonly #taken = new Set<Hiccup>()

  take(sort: Hiccup): boolean {
    const isFirst = !this.#taken.has(sort)
    this.#taken.add(sort)
    return isFirst
  }

  giveBack(sort: Hiccup) {
    this.#taken.delete(sort)
  }

  startOver() {
    this.#taken.clear()
  }
}

export interface Situation {
  /** The stream has failed before and hasn't played for long since. */
  readonly isReconnecting: boolean
  /** The picture still moves. */
  readonly isPlaying: boolean
  /** What plays is a live channel that was seen since the user chose it: whatever happens, it is to come back. */
  readonly hasPlayed: boolean
}

export function remedyFor(
  { kind, mayPass }: Pick<StreamFailure, 'kind' | 'mayPass'>,
  { isReconnecting, isPlaying, hasPlayed }: Situation,
  chances: SecondChances,
): Remedy {
  const { passes } = failureTable[kind]
  if (kind === 'soundLeftOut') return 'tell'
  if (passes === 'openedAnew' && chances.take('transient')) return 'openAgain'
  if (!hasPlayed && !mayPass && passes !== 'byItself') {
    if (kind === 'gone') return 'reportMissing'
    // What may pass the host has tried again already.
    if (passes !== 'perhaps' || !isReconnecting) return 'giveUp'
  }
  return isPlaying && passes === 'byItself' ? 'waitForRecovery' : 'reconnect'
}

/** Trying again rather brings the same answer, as the first tries have shown. */
export function isReasonClear({ kind, mayPass }: StreamFailure, attempt: number): boolean {
  const { passes } = failureTable[kind]
  if (attempt > 1) return passes === 'never' || passes === 'perhaps'
  return kind === 'gone' || (passes === 'never' && !mayPass)
}
