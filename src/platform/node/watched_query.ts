import { setTimeout as sleep } from 'node:timers/promises'
import { ListSender, type ListMessage } from '../../database/live_list.ts'
import { messagesOnTheWay, rowsPerMessage } from '../calls/peer.ts'
import type { SqliteConnection } from './sqlite.ts'

/** Runs queries again when tables change that they read. */
export class WatchedQueries {
  readonly #connection: SqliteConnection
  readonly #queries = new Set<{ tables: ReadonlySet<string>; changed: () => void }>()

  constructor(connection: SqliteConnection) {
    this.#connection = connection
  }

  tablesChanged(tables: readonly string[]) {
    for (const query of this.#queries) if (tables.some((table) => query.tables.has(table))) query.changed()
  }

  /**
   * Sends the result now and after each change that finds it `wanted`, until the signal aborts. One run at a time: the next starts when the
   * receiver has handled the last and after a pause as long as the last run took, so that a bulk import doesn't keep
   * the thread busy with lists that change all the time.
   */
  async watch(
    run: () => unknown,
    send: (message: ListMessage) => Promise<void> | void,
    wanted: () => Promise<void>,
    signal: AbortSignal,
  ) {
    let wake = () => {}
    let dirty = false
    const query = {
      tables: new Set<string>() as ReadonlySet<string>,
      changed: () => {
        dirty = true
        wake()
      },
    }
    this.#queries.add(query)
    signal.addEventListener('abort', () => wake(), { once: true })
    const sender = new ListSender()
    try {
      while (!signal.aborted) {
        dirty = false
        const startedAt = performance.now()
        this.#connection.tablesRead.clear()
        const result = run()
        query.tables = new Set(this.#connection.tablesRead)
        const receipts: Promise<void>[] = []
        for (const message of sender.messages(result, rowsPerMessage)) {
          if (receipts.length >= messagesOnTheWay) await receipts.shift()
          if (signal.aborted) return
          receipts.push(Promise.resolve(send(message)))
        }
        await Promise.all(receipts)
        const tookMs = performance.now() - startedAt
        if (tookMs >= 2 && !signal.aborted) await sleep(tookMs, undefined, { ref: false })
        if (!dirty && !signal.aborted) await new Promise<void>((resolve) => (wake = resolve))
        if (!signal.aborted) await wanted()
      }
    } finally {
      this.#queries.delete(query)
    }
  }
}
