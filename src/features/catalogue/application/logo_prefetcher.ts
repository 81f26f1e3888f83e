import { AppLogger, logDebug } from '../../../core/log/logger.ts'
import { redactUrl } from '../../../core/log/redaction.ts'
import { HttpFailure } from '../../../core/network/http.ts'
import type { PictureSource } from '../../../core/network/images.ts'
import type { Remote } from '../../../platform/calls/peer.ts'
import type { ImagesService } from '../../../platform/contracts.ts'
import { WarningLimit } from '../data/warning_limit.ts'

/** The most logos that are fetched in advance for one playlist. */
export const maxLogos = 5000
const atOnce = 4
const retryWaitsMs = [1000, 2000, 4000]

/** Fetches a playlist's logos ahead of the lists that will show them. */
export class LogoPrefetcher {
  readonly #images: Pick<Remote<ImagesService>, 'prefetchLogo'>
  readonly #wait: (ms: number) => Promise<unknown>
  #running = new AbortController()

  constructor(
    images: Pick<Remote<ImagesService>, 'prefetchLogo'>,
    wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms)),
  ) {
    this.#images = images
    this.#wait = wait
  }

  /** Fetches logos until the signal aborts. An earlier run that still goes on is ended. Never fails. */
  async prefetchLogos(addresses: readonly string[], source: PictureSource, ending: AbortSignal) {
    this.#running.abort()
    this.#running = new AbortController()
    const signal = AbortSignal.any([this.#running.signal, ending])
    if (addresses.length > maxLogos) {
      const dropped = addresses.length - maxLogos
      AppLogger.warn(`logo prefetch: capping ${addresses.length} distinct URLs to ${maxLogos} (${dropped} dropped)`)
    }
    const waiting = addresses.slice(0, maxLogos).values()
    const warnings = new WarningLimit('logo prefetch')
    const fetchNext = async () => {
      for (const address of waiting) {
        if (signal.aborted) return
        await this.#prefetch(address, source, signal, warnings)
      }
    }
    await Promise.all(Array.from({ length: atOnce }, fetchNext))
    warnings.end()
  }

  async #prefetch(address: string, source: PictureSource, signal: AbortSignal, warnings: WarningLimit) {
    for (const waitMs of [...retryWaitsMs, null]) {
      try {
        return await this.#images.prefetchLogo(address, source, signal)
      } catch (error) {
        if (signal.aborted) return
        const { status } = error as { status?: number }
        const mayPass = error instanceof HttpFailure ? error.kind.endsWith('Timeout') : Number(status) >= 500
        if (!mayPass) return logDebug(`logo prefetch: skipping ${address} (${String(error)})`)
        if (waitMs === null) {
          return warnings.add(
            () => `logo prefetch: failed for ${redactUrl(address)} after 4 attempt(s): ${String(error)}`,
          )
        }
        await this.#wait(waitMs)
      }
    }
  }
}
