import { extname } from 'node:path'

/**
 * How many addresses are kept: as many as a channel with very short segments names in a day. Nobody asks for older
 * ones.
 */
const mostKept = 50_000

/** The addresses in the HLS playlists of one stream. Whoever plays the stream may fetch only these through our host. */
export class NamedAddresses {
  readonly #kept = new Set<string>()

  /** Remembers an address, and returns the one that stands for it in our playlists. */
  lead(address: string): string {
    // Moves a known address to the end of the set, where the newest ones stand.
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

/** An address's file extension, or an empty text. ffmpeg guesses the format by it. */
export const extensionOf = (address: string) => /^\.\w{1,4}$/.exec(extname(new URL(address).pathname))?.[0] ?? ''
