import type { TableChangesService, WritePlaceService } from '../../platform/contracts.ts'

export class WritePlace implements WritePlaceService {
  #last: Promise<void> = Promise.resolve()

  async hold(ready: () => void, signal: AbortSignal) {
    const before = this.#last
    const given = new Promise<void>((resolve) => signal.addEventListener('abort', () => resolve(), { once: true }))
    // Who gives up while waiting must not let the next one in before its turn.
    this.#last = before.then(() => (signal.aborted ? undefined : given))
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
    await new Promise<void>((resolve) => {
      if (signal.aborted) resolve()
      else signal.addEventListener('abort', () => resolve(), { once: true })
    })
    this.#listeners.delete(changed)
  }
}
