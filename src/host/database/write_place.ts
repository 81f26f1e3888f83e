import { untilAborted } from '../../core/state/until_aborted.ts'
import type { TableChangesService, WritePlaceService } from '../../platform/contracts.ts'

export class WritePlace implements WritePlaceService {
  #last: Promise<void> = Promise.resolve()

  async hold(ready: () => void, signal: AbortSignal) {
    const before = this.#last
    const given = untilAborted(signal)
    // Who gives up while waiting must not let the next one in before its turn.
    this.#last = before.then(() => given)
    await before
    if (signal.aborted) return
    ready()
    await given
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
