import { readFile, rm } from 'node:fs/promises'
import { AppLogger } from '../../core/log/logger.ts'
import type { CastDevice } from '../../platform/contracts.ts'
import { printOf } from '../media/proven_logins.ts'
import { replaceFile } from '../replace_file.ts'
import type { MediaStatus } from './media_status.ts'

/** What a receiver has from us. */
export interface SentStream {
  readonly device: CastDevice
  /** Of the player on the receiver, which others may use too. */
  readonly sessionId: string
  /** None until the receiver has answered. */
  readonly mediaSessionId: number | null
  /** Of its address, which may hold a login. */
  readonly print: string
}

export const isOurs = ({ mediaSessionId, print }: SentStream, status: MediaStatus): boolean => {
  const address = status.media?.contentId
  const isSame = address !== undefined && printOf(address) === print
  if (mediaSessionId === null) return isSame
  return mediaSessionId === status.mediaSessionId && (isSame || address === undefined)
}

/** Kept in a file for the next start: whoever is killed can't end what plays on a receiver. */
export class SentStreamFile {
  readonly #path: string
  /** Ends when the last word is on the disk, or can't be. */
  written: Promise<void> = Promise.resolve()

  constructor(path: string) {
    this.#path = path
  }

  async read(): Promise<SentStream | null> {
    const text = await readFile(this.#path, 'utf8').catch(() => '')
    try {
      return text ? (JSON.parse(text) as SentStream) : null
    } catch (error) {
      AppLogger.warn('cast: what a receiver may still play is forgotten', error)
      return null
    }
  }

  write(sent: SentStream | null) {
    this.written = this.written
      .then(() => (sent ? replaceFile(this.#path, JSON.stringify(sent)) : rm(this.#path, { force: true })))
      .catch((error: unknown) => AppLogger.warn(`cast: what a receiver plays was not noted: ${String(error)}`))
  }
}
