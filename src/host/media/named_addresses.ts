import { extname } from 'node:path'

/** Those of a day, for a channel whose segments are as short as any. Nobody asks for older ones. */
const mostKept = 50_000

/** What the lists of one stream have named: who reads them may ask us for that, and for nothing else. */
export class NamedAddresses {
  readonly #kept = new Set<string>()

  /** How a list of ours names it. */
  lead(address: string): string {
    // Again the newest.
    this.#kept.delete(address)
    this.#kept.add(address)
    for (const oldest of this.#kept) {
      if (this.#kept.size <= mostKept) break
      this.#kept.delete(oldest)
    }
    return `part${extensionOf(address) || '.ts'}?url=${encodeURIComponent(address)}`
  }

  has(address: string): boolean {
    return this.#kept.has(address)
  }
}

/** ffmpeg goes by it. Empty where there is none. */
export const extensionOf = (address: string) => /^\.\w{1,4}$/.exec(extname(new URL(address).pathname))?.[0] ?? ''
