import { setTimeout as sleep } from 'node:timers/promises'
import { AppLogger } from '../../core/log/logger.ts'
import type { HttpClient } from '../../core/network/http.ts'
import type { PictureSource } from '../../core/network/images.ts'
import type { HostReporter } from '../../core/network/network_health.ts'
import type { ImagesService } from '../../platform/contracts.ts'
import { fetchKey, ImageDownloads, type WantedPicture } from './image_downloads.ts'
import { ImageStore } from './image_store.ts'

/** A picture that is older than this is still shown, but fetched anew for the next time. */
const freshMs = 7 * 24 * 3600_000
/** How long a fetch goes on when nobody waits for it any more. The page may come back for the picture. */
const returnMs = 10_000
const forever = 2 ** 31 - 1

interface Fetching {
  readonly picture: Promise<Buffer>
  readonly stopping: AbortController
  askers: number
  /** Runs while nobody waits for the picture, and then ends the fetch. */
  timer?: NodeJS.Timeout
}

/** Pictures from the internet, kept on the disk. */
export class ImageCache implements ImagesService {
  readonly #store: ImageStore
  readonly #downloads: ImageDownloads
  /** The pictures that are being fetched, by `fetchKey`. */
  readonly #fetching = new Map<string, Fetching>()

  constructor(
    folder: string,
    http: HttpClient,
    resolve: (host: string) => Promise<string[]>,
    health: HostReporter,
    hasRoom = () => true,
  ) {
    this.#store = new ImageStore(folder, hasRoom)
    this.#downloads = new ImageDownloads(http, resolve, health)
  }

  /**
   * Returns null when the picture isn't here after `patienceMs`. Its fetch goes on for a while, for a caller who asks
   * again.
   */
  async find(wanted: WantedPicture, patienceMs: number, signal: AbortSignal): Promise<Buffer | null> {
    const stored = await this.#store.read(wanted)
    if (!stored) return this.#wait(wanted, true, patienceMs, signal)
    if (stored.ageMs > freshMs) {
      this.#wait(wanted, false, forever, new AbortController().signal).catch((error: unknown) =>
        AppLogger.info(`an old picture could not be fetched anew: ${String(error)}`),
      )
    }
    return stored.picture
  }

  async prefetchLogo(address: string, source: PictureSource, signal: AbortSignal) {
    if (!this.#store.hasRoom()) return
    const wanted = { ...source, kind: 'logo', address: new URL(address).href } as const
    if (!(await this.#store.read(wanted))) await this.#wait(wanted, false, forever, signal)
  }

  async clearImageCache() {
    await this.#store.clear()
  }

  storedLogos() {
    return this.#store.countLogos()
  }

  /** Waits for a picture. All who want it wait for one fetch, which ends when none of them is left. */
  async #wait(wanted: WantedPicture, isUrgent: boolean, patienceMs: number, signal: AbortSignal) {
    const key = fetchKey(wanted)
    const fetching = this.#fetching.get(key) ?? this.#start(key, wanted, isUrgent)
    fetching.askers++
    clearTimeout(fetching.timer)
    const stopUnlessAsked = () => {
      if (fetching.askers > 0) return
      if (this.#fetching.get(key) === fetching) this.#fetching.delete(key)
      fetching.stopping.abort()
    }
    const answered = new AbortController()
    const patience = sleep(patienceMs, null, { signal: AbortSignal.any([signal, answered.signal]), ref: false })
    try {
      const picture = await Promise.race([fetching.picture, patience])
      if (!picture) {
        clearTimeout(fetching.timer)
        fetching.timer = setTimeout(stopUnlessAsked, returnMs).unref()
      }
      return picture
    } finally {
      answered.abort()
      fetching.askers--
      if (signal.aborted) stopUnlessAsked()
    }
  }

  #start(key: string, wanted: WantedPicture, isUrgent: boolean): Fetching {
    const stopping = new AbortController()
    const picture = this.#fetch(wanted, isUrgent, stopping.signal)
    const fetching: Fetching = { picture, stopping, askers: 0 }
    this.#fetching.set(key, fetching)
    const forget = () => {
      if (this.#fetching.get(key) === fetching) this.#fetching.delete(key)
    }
    picture.then(forget, forget)
    return fetching
  }

  async #fetch(wanted: WantedPicture, isUrgent: boolean, signal: AbortSignal) {
    const picture = await this.#downloads.download(wanted, isUrgent, signal)
    await this.#store.write(wanted, picture)
    return picture
  }
}
