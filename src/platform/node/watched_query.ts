import { setTimeout as sleep } from 'node:timers/promises'
import { ListSender, type ListMessage } from '../../database/live_list.ts'
import { messagesOnTheWay, rowsPerMessage } from '../calls/peer.ts'
import { Rows } from '../../database/table.ts'
import type { LastRun, SqliteConnection } from './sqlite.ts'

/** Runs queries again when something that they read has changed. */
export class WatchedQueries {
  readonly #connection: SqliteConnection
  readonly #queries = new Set<{ reads: ReadonlySet<string>; changed: (writes: readonly string[]) => void }>()

  constructor(connection: SqliteConnection) {
    this.#connection = connection
  }

  tablesChanged(writes: readonly string[]) {
    for (const query of this.#queries) {
      const own = writes.filter((name) => query.reads.has(name))
      if (own.length > 0) query.changed(own)
    }
  }

  /**
   * Sends the result now and after each change, until the signal aborts. Before it runs again, a query waits for
   * `wanted`, for the receiver to handle the last result, and for as long as its last run took. So lists that change
   * all the time don't keep the thread busy during a bulk import.
   */
  async watch(
    run: () => unknown,
    send: (message: ListMessage) => Promise<void> | void,
    wanted: () => Promise<void>,
    signal: AbortSignal,
  ) {
    let wake = () => {}
    let writes = new Set<string>()
    let lastRun: LastRun | null = null
    const query = {
      reads: new Set<string>() as ReadonlySet<string>,
      changed: (own: readonly string[]) => {
        for (const name of own) writes.add(name)
        wake()
      },
    }
    this.#queries.add(query)
    signal.addEventListener('abort', () => wake(), { once: true })
    const sender = new ListSender()
    try {
      while (!signal.aborted) {
        const startedAt = performance.now()
        const result = this.#run(run, lastRun)
        query.reads = new Set(this.#connection.reads)
        writes = new Set()
        lastRun = result instanceof Rows ? { rows: result, writes } : null
        const receipts: Promise<void>[] = []
        for (const message of sender.messages(result, rowsPerMessage)) {
          if (receipts.length >= messagesOnTheWay) await receipts.shift()
          if (signal.aborted) return
          receipts.push(Promise.resolve(send(message)))
        }
        await Promise.all(receipts)
        const tookMs = performance.now() - startedAt
        if (tookMs >= 2 && !signal.aborted) await sleep(tookMs, undefined, { ref: false })
        if (writes.size === 0 && !signal.aborted) await new Promise<void>((resolve) => (wake = resolve))
        if (!signal.aborted) await wanted()
      }
    } finally {
      this.#queries.delete(query)
    }
  }

  #run(run: () => unknown, lastRun: LastRun | null): unknown {
    this.#connection.reads.clear()
    this.#connection.lastRun = lastRun
    try {
      return run()
    } finally {
      this.#connection.lastRun = null
    }
  }
}
