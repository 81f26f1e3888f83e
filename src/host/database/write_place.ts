import { untilAborted } from '../../core/state/until_aborted.ts'
import type { TableChangesService, WritePlaceService } from '../../platform/contracts.ts'

export class WritePlace implements WritePlaceService {
  #last: Promise<void> = Promise.resolve()
  #waiting = 0
  /** Tells the work that runs in `lend` that somebody wants to write. Null when no such work runs. */
  #wanted: AbortController | null = null

  async hold(ready: () => void, signal: AbortSignal) {
    this.#wanted?.abort()
    this.#waiting++
    const before = this.#last
    const given = untilAborted(signal)
    // A caller that gives up while waiting must not let the next one in before its turn.
    this.#last = before.then(() => given)
    await before
    this.#waiting--
    if (signal.aborted) return
    ready()
    await given
  }

  /**
   * Gives a turn to write to work that can wait. The signal of this work aborts as soon as anybody else wants to write.
   */
  async lend(work: (wanted: AbortSignal) => Promise<void>) {
    const [wanted, ending] = [new AbortController(), new AbortController()]
    const placeGiven = Promise.withResolvers<void>()
    const held = this.hold(placeGiven.resolve, ending.signal)
    await placeGiven.promise
    this.#wanted = wanted
    if (this.#waiting > 0) wanted.abort()
    try {
      await work(wanted.signal)
    } finally {
      this.#wanted = null
      ending.abort()
      await held
    }
  }
}

export class TableChanges implements TableChangesService {
  readonly #listeners = new Set<(tables: readonly string[]) => void>()

  async tell(tables: readonly string[]) {
    for (const listener of this.#listeners) listener(tables)
  }

  async listen(changed: (tables: readonly string[]) => void, signal: AbortSignal) {
    this.#listeners.add(changed)
    await untilAborted(signal)
    this.#listeners.delete(changed)
  }
}
