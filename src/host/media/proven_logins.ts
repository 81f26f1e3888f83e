import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { AppLogger } from '../../core/log/logger.ts'
import { replaceFile } from '../replace_file.ts'

/** Longer than providers go on counting a stream whose connection has broken. */
const rememberedMs = 5 * 60_000
const betweenWritesMs = 60_000

/**
 * The logins with which a stream was open lately, before a restart too. They are right: who refuses them now may still
 * count that stream.
 */
export class ProvenLogins {
  readonly #path: string | null
  /** Milliseconds since 1970, by the login's print: the file holds no passwords. */
  readonly #provenAt: Map<string, number>
  #writtenAt = 0
  /** Ends when the last word is on the disk, or can't be. */
  written: Promise<unknown> = Promise.resolve()

  /** Without a path they are forgotten with the program. */
  constructor(path: string | null = null, provenAt: Record<string, number> = {}) {
    this.#path = path
    this.#provenAt = new Map(Object.entries(provenAt))
  }

  static async load(path: string) {
    const text = await readFile(path, 'utf8').catch(() => '{}')
    try {
      return new ProvenLogins(path, JSON.parse(text) as Record<string, number>)
    } catch (error) {
      AppLogger.warn('the logins that worked lately are forgotten', error)
      return new ProvenLogins(path)
    }
  }

  /** An address without a login proves nothing. */
  isProven(login: string | null): boolean {
    return login !== null && isRecent(this.#provenAt.get(printOf(login)))
  }

  prove(login: string | null) {
    if (login === null) return
    const print = printOf(login)
    const isNews = !isRecent(this.#provenAt.get(print))
    this.#provenAt.set(print, Date.now())
    if (isNews || Math.abs(Date.now() - this.#writtenAt) >= betweenWritesMs) this.#write()
  }

  #write() {
    const path = this.#path
    if (path === null) return
    this.#writtenAt = Date.now()
    const recent = JSON.stringify(Object.fromEntries([...this.#provenAt].filter(([, at]) => isRecent(at))))
    this.written = this.written
      .then(() => replaceFile(path, recent))
      .catch((error: unknown) => AppLogger.info(`the logins that work were not noted: ${String(error)}`))
  }
}

/** The clock may have been set back meanwhile. */
const isRecent = (at = -Infinity) => Math.abs(Date.now() - at) < rememberedMs

/** Tells whether two texts are the same, and nothing of what they say. */
export const printOf = (secret: string) => createHash('sha256').update(secret).digest('base64url')
