/** One line of the table of goals. */
export interface BenchRow {
  name: string
  /** The highest value that is good enough, or null where only the figure is wanted. */
  goal: number | null
  unit?: 'x' | 'ms'
  prepare(): Promise<{ run: () => Promise<number>; close: () => Promise<void> }>
}

/** How many milliseconds the work takes. */
export async function timed(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now()
  await work()
  return performance.now() - startedAt
}
