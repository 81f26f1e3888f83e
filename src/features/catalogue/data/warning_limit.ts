import { AppLogger } from '../../../core/log/logger.ts'

const mostWarnings = 20

/**
 * Logs the first warnings of a kind and counts the others. A provider's list can have the same fault in each of its
 * hundred thousand entries.
 */
export class WarningLimit {
  readonly #area: string
  #count = 0

  constructor(area: string) {
    this.#area = area
  }

  add(message: () => string) {
    if (++this.#count <= mostWarnings) AppLogger.warn(message())
  }

  end() {
    const more = this.#count - mostWarnings
    if (more > 0) AppLogger.warn(`${this.#area}: ${more} more warning(s) of this kind`)
  }
}
