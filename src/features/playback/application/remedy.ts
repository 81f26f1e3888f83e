import { failureTable } from '../../../core/errors/failure_table.ts'
import type { StreamFailure } from '../../../core/errors/stream_failure.ts'

/** What the player does about a failure. */
export type Remedy = 'tell' | 'reportMissing' | 'openAgain' | 'waitForRecovery' | 'reconnect' | 'giveUp'

/** `transient`: a decoder has failed. `frozen`: the picture stands still while the sound goes on. */
type Hiccup = 'transient' | 'frozen'

/**
 * Some failures go away when the stream is opened once more. Each sort of failure gets one such try. It gets another
 * after the stream has played well again, or the user has opened it anew.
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
  /** Whether the stream has failed before, and hasn't played for long since. */
  readonly isReconnecting: boolean
  /** Whether the picture still moves. */
  readonly isPlaying: boolean
  /** Whether a live channel has been seen since the user chose it. The player then never gives it up. */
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
    // `perhaps`: the host has already tried again, so the player only does so if it is reconnecting anyway.
    if (passes !== 'perhaps' || !isReconnecting) return 'giveUp'
  }
  return isPlaying && passes === 'byItself' ? 'waitForRecovery' : 'reconnect'
}

/** Whether the next try will most likely fail in the same way, so that the user is told the reason now. */
export function isReasonClear({ kind, mayPass }: StreamFailure, attempt: number): boolean {
  const { passes } = failureTable[kind]
  if (attempt > 1) return passes === 'never' || passes === 'perhaps'
  return kind === 'gone' || (passes === 'never' && !mayPass)
}
