import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { AppLogger } from '../../core/log/logger.ts'
import { replaceFile } from '../replace_file.ts'

/** How long a login stays proven: longer than providers count a stream whose connection has broken. */
const rememberedMs = 5 * 60_000
const betweenWritesMs = 60_000

/**
 * The logins with which a stream was open lately, also before a restart. If a provider refuses one of them, the login
 * isn't wrong: the provider may still count the last stream.
 */
export class ProvenLogins {
  readonly #path: string | null
  /** When each login last worked, in milliseconds since 1970. Logins are hashed: the file must hold no passwords. */
  readonly #provenAt: Map<string, number>
  #writtenAt = 0
  /** Resolves when the last change is on the disk, or couldn't be written. */
  written: Promise<unknown> = Promise.resolve()

  /** Without a path, the logins are forgotten when the program ends. */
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

  /** Whether a login worked lately. Null stands for an address without a login. */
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

/** Whether a time is less than five minutes from now. It may be in the future, if the clock was set back. */
const isRecent = (at = -Infinity) => Math.abs(Date.now() - at) < rememberedMs

/** A hash that tells whether two secrets are the same, without telling what they are. */
export const printOf = (secret: string) => createHash('sha256').update(secret).digest('base64url')
