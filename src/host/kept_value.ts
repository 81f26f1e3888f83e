import { readFile, rm } from 'node:fs/promises'
import { AppLogger } from '../core/log/logger.ts'
import { replaceFile } from './replace_file.ts'

/** Keeps a value in a file for the next run of the program, however this one ends. Only the user can read the file. */
export class KeptValue<T> {
  readonly #path: string
  /** Resolves when the last value is on the disk, or couldn't be written. */
  written: Promise<void> = Promise.resolve()

  constructor(path: string) {
    this.#path = path
  }

  async read(): Promise<T | null> {
    const text = await readFile(this.#path, 'utf8').catch(() => '')
    try {
      return text ? (JSON.parse(text) as T) : null
    } catch (error) {
      AppLogger.warn(`${this.#path} was damaged`, error)
      return null
    }
  }

  write(value: T | null) {
    this.written = this.written
      .then(() => (value ? replaceFile(this.#path, JSON.stringify(value)) : rm(this.#path, { force: true })))
      .catch((error: unknown) => AppLogger.warn(`${this.#path} was not written`, error))
  }
}
