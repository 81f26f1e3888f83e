import { randomBytes } from 'node:crypto'
import { rmSync, statfsSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DiskFull } from '../../core/errors/disk_full.ts'
import { AppLogger } from '../../core/log/logger.ts'

const megabyte = 1024 * 1024
/**
 * The room that large writes leave for the user's own changes. Each step of deleting a large playlist may need that
 * much.
 */
const keptForUser = 24 * megabyte
/** The room that pictures leave for lists, in addition to `keptForUser`. With less, no pictures are kept. */
const keptForLists = 64 * megabyte
/** Enough room for most changes that the user makes. */
const neededByChange = megabyte
/** Enough room for the files that the database and the window need to start. */
export const neededToStart = megabyte / 8
const largestReserve = 12 * megabyte

/** Where pictures from the internet are kept. */
export const pictureFolder = (home: string) => join(home, 'cache')

/** Where damaged databases are kept. */
export const damagedFolder = (home: string) => join(home, 'documents', 'damaged')

/**
 * Shares out the room on the disk. When it runs short, kept pictures are deleted first, and damaged databases after
 * them. Then imports and guides stop, so that the user's own changes still fit. When other programs have filled the
 * disk, a reserve lets these changes through.
 */
export class DiskRoom {
  readonly #dispensable: readonly string[]
  readonly #reserve: string
  readonly #freeBytes: () => number

  constructor(home: string, freeBytes = () => freeBytesOf(home)) {
    this.#dispensable = [pictureFolder(home), damagedFolder(home)]
    this.#reserve = join(home, 'reserve')
    this.#freeBytes = freeBytes
  }

  get keepsPictures(): boolean {
    return this.hasSpare(0)
  }

  /** Whether there is room for something that can wait. Nothing is deleted for it. */
  hasSpare(bytes: number): boolean {
    return this.#freeBytes() > bytes + keptForUser + keptForLists
  }

  /**
   * How much a large write may hold in memory. Less on a full disk, since all of it has to be written there in the end.
   */
  memoryForWrites(): number {
    return Math.min(Math.max((this.#freeBytes() - keptForUser) / 2, 2 * megabyte), 64 * megabyte)
  }

  /** Makes room for a large write, or fails with `DiskFull`. */
  require(bytes: number) {
    if (!this.#hasOrMakes(bytes + keptForUser)) throw new DiskFull()
  }

  /**
   * Makes room for what must work even on a full disk: a start, and the user's own changes. Uses the reserve if it has
   * to. Returns false if nothing is left to free. With the last of the reserve, there may be less room than `bytes`, but
   * most changes need far less.
   */
  makeRoom(bytes = neededByChange): boolean {
    if (this.#hasOrMakes(bytes)) return true
    const left = this.#reserveSize()
    if (left === 0) return false
    AppLogger.warn('the disk is full: a part of the reserve is used')
    truncateSync(this.#reserve, Math.max(0, left - 2 * bytes))
    return true
  }

  /** Fills up the reserve after `makeRoom` has used it, as far as a small disk can spare the room. */
  fillReserve() {
    const before = this.#reserveSize()
    const spare = Math.min((before + this.#freeBytes()) / 8, largestReserve)
    const bytes = spare - (spare % (megabyte / 2))
    if (bytes <= before) return
    try {
      // The reserve holds random bytes, since some file systems store zeros without using any room.
      writeFileSync(this.#reserve, randomBytes(bytes))
    } catch (error) {
      AppLogger.warn('no reserve could be set aside', error)
    }
  }

  #hasOrMakes(bytes: number): boolean {
    for (const folder of this.#dispensable) {
      if (this.#freeBytes() < bytes) rmSync(folder, { recursive: true, force: true })
    }
    return this.#freeBytes() >= bytes
  }

  #reserveSize(): number {
    return statSync(this.#reserve, { throwIfNoEntry: false })?.size ?? 0
  }
}

function freeBytesOf(folder: string): number {
  const { bavail, bsize } = statfsSync(folder)
  return bavail * bsize
}
