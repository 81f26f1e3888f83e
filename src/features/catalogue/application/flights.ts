interface Flight<T> {
  readonly fingerprint: string
  readonly ending: AbortController
  readonly work: Promise<T>
  /** The result for the callers. If newer work has replaced this one, they get the newer result. */
  readonly result: Promise<T>
}

/** Runs work that may run only once at a time for each playlist. */
export class Flights<T> {
  readonly #running = new Map<number, Flight<T>>()

  /**
   * Joins the running work if it has the same fingerprint. Otherwise the older work's signal aborts, and the new work
   * starts after it. If the older one then fails with the signal's reason, its callers get the new result.
   */
  run(playlistId: number, fingerprint: string, action: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const before = this.#running.get(playlistId)
    if (before?.fingerprint === fingerprint) return before.result
    before?.ending.abort()
    const ending = new AbortController()
    const start = async () => {
      await before?.work.catch(() => {}) // its own callers hear of its failure
      try {
        return await action(ending.signal)
      } finally {
        if (this.#running.get(playlistId) === flight) this.#running.delete(playlistId)
      }
    }
    const work = start()
    const result = work.catch((error: unknown) => {
      const newer = this.#running.get(playlistId)
      if (error !== ending.signal.reason || !newer) throw error
      return newer.result
    })
    const flight: Flight<T> = { fingerprint, ending, work, result }
    this.#running.set(playlistId, flight)
    return result
  }

  /**
   * Aborts the playlist's running work. Its callers get the reason as an error, unless the work was finished by then.
   */
  end(playlistId: number, reason: Error) {
    this.#running.get(playlistId)?.ending.abort(reason)
  }

  running(playlistId: number): Promise<T> | undefined {
    return this.#running.get(playlistId)?.result
  }
}
