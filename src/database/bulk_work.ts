import type { Connection, SqlValue } from './connection.ts'

/**
 * Does the work with a large SQLite cache, for many writes in one transaction. With the usual 2 MB, many pages of the
 * indexes would be written to the disk and read again, which can double the time.
 */
export async function withLargeCache<T>(db: Connection, work: () => Promise<T> | T): Promise<T> {
  const [[cacheSize]] = db.values('PRAGMA cache_size') as [[number]]
  db.exec(`PRAGMA cache_size = -${Math.trunc(db.largeCacheBytes / 1024)}`)
  try {
    return await work()
  } finally {
    db.exec(`PRAGMA cache_size = ${cacheSize}`)
  }
}

/** Reads columns of numbers, each as one list. For many rows, this takes a quarter of the time of a usual query. */
export function listNumbers(
  db: Connection,
  columns: readonly string[],
  rest: string,
  values: readonly SqlValue[],
): number[][] {
  const lists = columns.map((column) => `json_group_array(${column})`)
  const [row] = db.values(`SELECT ${lists.join()} FROM (SELECT ${columns.join()} ${rest})`, values)
  return (row as string[]).map((list) => JSON.parse(list) as number[])
}

/** Pauses, so that the thread can answer requests that have come in meanwhile. */
export function yieldToEventLoop(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve))
}

const groupSize = 5000

export async function inGroups<V>(values: readonly V[], work: (group: V[]) => void) {
  for (let start = 0; start < values.length; start += groupSize) {
    work(values.slice(start, start + groupSize))
    await yieldToEventLoop()
  }
}
