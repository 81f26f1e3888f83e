interface Flight<T> {
  readonly fingerprint: string
  readonly ending: AbortController
  readonly work: Promise<T>
  /** What its callers get. */
  readonly result: Promise<T>
}

/** Work that runs once at a time for each playlist. */
export class Flights<T> {
  readonly #running = new Map<number, Flight<T>>()

  /**
   * Joins the running work when it has the same connection details, else runs after it. The signal tells the older one that
   * nobody wants it any more: if it fails with the signal's reason, its callers get what the newer one brings.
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

  /** Gives up what runs for the playlist. Its callers get the reason, unless it was done by then. */
  end(playlistId: number, reason: Error) {
    this.#running.get(playlistId)?.ending.abort(reason)
  }

  running(playlistId: number): Promise<T> | undefined {
    return this.#running.get(playlistId)?.result
  }
}
