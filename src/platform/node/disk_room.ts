import { randomBytes } from 'node:crypto'
import { rmSync, statfsSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DiskFull } from '../../core/errors/disk_full.ts'
import { AppLogger } from '../../core/log/logger.ts'

const megabyte = 1024 * 1024
/** What large writes leave to the user's own changes. Deleting a large playlist takes as much at a time. */
const keptForUser = 24 * megabyte
/** Pictures are kept only while lists find as much more. */
const keptForLists = 64 * megabyte
/** By most of what the user changes. */
const neededByChange = megabyte
/** By the database's and the window's own files. */
export const neededToStart = megabyte / 8
const largestReserve = 12 * megabyte

/** Where pictures from the internet are kept. */
export const pictureFolder = (home: string) => join(home, 'cache')

/** Where damaged databases are kept. */
export const damagedFolder = (home: string) => join(home, 'documents', 'damaged')

/**
 * Room on the disk, for whoever needs it most. Kept pictures give way first, and damaged databases after them. Then imports
 * and guides stop, so that the user's own changes still fit. A reserve lets those through when other programs have filled
 * the disk.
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

  /** For what can wait: nothing gives way for it. */
  hasSpare(bytes: number): boolean {
    return this.#freeBytes() > bytes + keptForUser + keptForLists
  }

  /** How much a large write may hold in memory: what it holds, it wants to put on the disk in the end. */
  memoryForWrites(): number {
    return Math.min(Math.max((this.#freeBytes() - keptForUser) / 2, 2 * megabyte), 64 * megabyte)
  }

  /** For a large write that may take as much. Fails with `DiskFull`. */
  require(bytes: number) {
    if (!this.#hasOrMakes(bytes + keptForUser)) throw new DiskFull()
  }

  /** For what must go on: a start, and the user's own changes. False when there is none to be made. */
  makeRoom(bytes = neededByChange): boolean {
    if (this.#hasOrMakes(bytes)) return true
    const left = this.#reserveSize()
    if (left === 0) return false
    AppLogger.warn('the disk is full: a part of the reserve is used')
    truncateSync(this.#reserve, Math.max(0, left - 2 * bytes))
    return true
  }

  /** Sets aside what `makeRoom` has given away, or as much of it as a small disk can spare. */
  fillReserve() {
    const before = this.#reserveSize()
    const spare = Math.min((before + this.#freeBytes()) / 8, largestReserve)
    const bytes = spare - (spare % (megabyte / 2))
    if (bytes <= before) return
    try {
      // Some file systems would keep zeros in no room at all.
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
