interface Flight<T> {
  readonly fingerprint: string
  readonly result: Promise<T>
}

/** Work that runs once at a time for each playlist. */
export class Flights<T> {
  readonly #running = new Map<number, Flight<T>>()

  /** Joins the running work when it has the same connection details, else runs after it. */
  run(playlistId: number, fingerprint: string, action: () => Promise<T>): Promise<T> {
    const before = this.#running.get(playlistId)
    if (before?.fingerprint === fingerprint) return before.result
    const start = async () => {
      await before?.result.catch(() => {}) // its own callers hear of its failure
      try {
        return await action()
      } finally {
        if (this.#running.get(playlistId) === flight) this.#running.delete(playlistId)
      }
    }
    const flight: Flight<T> = { fingerprint, result: start() }
    this.#running.set(playlistId, flight)
    return flight.result
  }

  running(playlistId: number): Promise<T> | undefined {
    return this.#running.get(playlistId)?.result
  }
}
