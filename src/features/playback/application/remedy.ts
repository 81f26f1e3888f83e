import type { EngineError, ErrorKind } from '../player_engine.ts'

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
  error: Pick<EngineError, 'gone' | 'mayPass' | 'transient' | 'fromDroppedTrack'>,
  kind: ErrorKind,
  { isReconnecting, isPlaying, hasPlayed }: Situation,
  chances: SecondChances,
): Remedy {
  if (kind === 'audioUnsupported') return 'tell'
  if (error.transient && chances.take('transient')) return 'openAgain'
  if (!hasPlayed && !error.mayPass) {
    if (error.gone) return 'reportMissing'
    if (error.transient || error.fromDroppedTrack || hopeless.has(kind)) return 'giveUp'
    // The host has tried again already.
    if (kind === 'refused' && !isReconnecting) return 'giveUp'
  }
  return isPlaying && !error.fromDroppedTrack && kind !== 'refused' ? 'waitForRecovery' : 'reconnect'
}

/** Trying again rather brings the same answer. */
export const hopeless: ReadonlySet<ErrorKind> = new Set(['authFailure', 'concurrentLimit', 'codecUnsupported'])
