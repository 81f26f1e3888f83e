import type { EngineError, ErrorKind } from '../player_engine.ts'

/** What the player does about a failure. */
export type Remedy = 'tell' | 'reportMissing' | 'openAgain' | 'waitForRecovery' | 'reconnect' | 'giveUp'

/** Some failures go away when the stream is opened once more. Each sort gets one such try until the user opens anew. */
export class SecondChances {
  readonly #taken = new Set<string>()

  take(sort: 'transient' | 'frozen'): boolean {
    const isFirst = !this.#taken.has(sort)
    this.#taken.add(sort)
    return isFirst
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
}

export function remedyFor(
  error: Pick<EngineError, 'gone' | 'transient' | 'fromDroppedTrack'>,
  kind: ErrorKind,
  situation: Situation,
  chances: SecondChances,
): Remedy {
  if (kind === 'audioUnsupported') return 'tell'
  if (error.gone) return 'reportMissing'
  if (error.transient) return chances.take('transient') ? 'openAgain' : 'giveUp'
  if (error.fromDroppedTrack || hopeless.has(kind)) return 'giveUp'
  // The host has tried again already.
  if (kind === 'refused' && !situation.isReconnecting) return 'giveUp'
  return situation.isPlaying && kind !== 'refused' ? 'waitForRecovery' : 'reconnect'
}

/** Trying again would only bring the same answer. */
const hopeless: ReadonlySet<ErrorKind> = new Set(['authFailure', 'concurrentLimit', 'codecUnsupported'])
