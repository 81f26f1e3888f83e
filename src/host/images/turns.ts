const mostAtOnce = 10
const mostForOneHost = 4
const deferralMs = 2000

interface Waiting {
  host: string
  start: () => void
}

/** Spreads requests over time: few at once, fewer for each host, and the newest first, since the user looks at it. */
export class Turns {
  /** Requests that wait for their turn. The next one to start stands last. */
  readonly #waiting: Waiting[] = []
  readonly #taken = new Map<string, number>()
  #running = 0

  /** Runs the action when its turn comes. An aborted action gives up its place in the queue. */
  async run<T>(host: string, isUrgent: boolean, signal: AbortSignal, action: () => Promise<T>): Promise<T> {
    await new Promise<void>((resolve, reject) => {
      const waiting = { host, start: resolve }
      const leave = () => {
        const place = this.#waiting.indexOf(waiting)
        if (place >= 0) this.#waiting.splice(place, 1)
        reject(signal.reason as Error)
      }
      if (signal.aborted) return leave()
      signal.addEventListener('abort', leave, { once: true })
      if (isUrgent) this.#waiting.push(waiting)
      else this.#waiting.unshift(waiting)
      this.#startNext()
    })
    try {
      return await action()
    } finally {
      this.#running--
      this.#take(host, -1)
    }
  }

  /** Sends no new requests for a while to a host that has had too many. */
  deferHost(host: string) {
    this.#take(host, mostForOneHost)
    setTimeout(() => this.#take(host, -mostForOneHost), deferralMs)
  }

  #take(host: string, places: number) {
    const taken = (this.#taken.get(host) ?? 0) + places
    if (taken === 0) this.#taken.delete(host)
    else this.#taken.set(host, taken)
    if (places < 0) this.#startNext()
  }

  #startNext() {
    for (let i = this.#waiting.length - 1; i >= 0 && this.#running < mostAtOnce; i--) {
      const { host, start } = this.#waiting[i]!
      if ((this.#taken.get(host) ?? 0) >= mostForOneHost) continue
      this.#waiting.splice(i, 1)
      this.#running++
      this.#take(host, 1)
      start()
    }
  }
}
