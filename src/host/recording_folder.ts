import { mkdir, open, readdir, rm, stat, type FileHandle } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import {
  isRecordingPath,
  type RecordingFile,
  type RecordingFiles,
} from '../features/recordings/data/recording_files.ts'
import type { DiskRoom } from '../platform/node/disk_room.ts'

/** The recordings on this machine's disk, with paths below `documents`. */
export class RecordingFolder implements RecordingFiles {
  readonly #documents: string
  readonly #room: Pick<DiskRoom, 'require'>

  constructor(documents: string, room: Pick<DiskRoom, 'require'>) {
    this.#documents = documents
    this.#room = room
  }

  async open(path: string, isContinued: boolean): Promise<RecordingFile> {
    const name = join(this.#documents, path)
    await mkdir(dirname(name), { recursive: true, mode: 0o700 })
    const file = await open(name, isContinued ? 'a+' : 'w+', 0o600)
    return new GrowingFile(file, (await file.stat()).size, this.#room)
  }

  async usableBytes(path: string): Promise<number> {
    try {
      await using file = await open(join(this.#documents, path))
      const { buffer, bytesRead } = await file.read(Buffer.alloc(1))
      return bytesRead === 1 && buffer[0] === 0x47 ? (await file.stat()).size : 0
    } catch {
      return 0 // no such file, or none that can be read
    }
  }

  async remove(path: string) {
    await rm(join(this.#documents, path), { force: true })
  }

  async listOlderThan(time: Date) {
    const names = await readdir(join(this.#documents, 'recordings')).catch(() => [])
    const paths = names.map((name) => `recordings/${name}`).filter(isRecordingPath)
    const isOld = await Promise.all(paths.map(async (path) => (await stat(join(this.#documents, path))).mtime < time))
    return paths.filter((_, index) => isOld[index])
  }
}

/** Less goes to the disk at a time only in the end. */
const leastWriteBytes = 256 * 1024

class GrowingFile implements RecordingFile {
  bytes: number
  readonly #file: FileHandle
  readonly #room: Pick<DiskRoom, 'require'>
  #waiting: Uint8Array[] = []
  #waitingBytes = 0
  /** Where the file has what is written next; none for what is new. */
  #repeatedAt: number | null = null

  constructor(file: FileHandle, bytes: number, room: Pick<DiskRoom, 'require'>) {
    this.#file = file
    this.bytes = bytes
    this.#room = room
  }

  async rejoin(start: Uint8Array) {
    await this.#flush()
    this.#repeatedAt = await findLast(this.#file, start, this.bytes)
  }

  async write(all: Uint8Array) {
    const bytes = this.#repeatedAt === null ? all : all.subarray(await this.#countRepeated(all, this.#repeatedAt))
    if (bytes.length === 0) return
    this.#waiting.push(bytes)
    this.#waitingBytes += bytes.length
    this.bytes += bytes.length
    if (this.#waitingBytes >= leastWriteBytes) await this.#flush()
  }

  async close() {
    try {
      await this.#flush()
    } finally {
      await this.#file.close()
    }
  }

  /** How many of these bytes stand at this place already. */
  async #countRepeated(bytes: Uint8Array, at: number): Promise<number> {
    const length = Math.min(bytes.length, this.bytes - at)
    const { buffer } = await this.#file.read(Buffer.alloc(length), 0, length, at)
    const isRepeated = buffer.equals(bytes.subarray(0, length))
    this.#repeatedAt = isRepeated && length === bytes.length ? at + length : null
    return isRepeated ? length : 0
  }

  async #flush() {
    const pieces = this.#waiting
    if (pieces.length === 0) return
    this.#waiting = []
    this.#room.require(this.#waitingBytes)
    this.#waitingBytes = 0
    await this.#file.writeFile(pieces)
  }
}

const searchedBytes = 32 * 1024 * 1024
const blockBytes = 1024 * 1024

/** Where these bytes stand last, not too far from the end. */
async function findLast(file: FileHandle, wanted: Uint8Array, end: number): Promise<number | null> {
  const first = Math.max(0, end - searchedBytes)
  for (let blockEnd = end; blockEnd - first >= wanted.length; blockEnd -= blockBytes) {
    const start = Math.max(first, blockEnd - blockBytes - wanted.length)
    const { buffer, bytesRead } = await file.read(Buffer.alloc(blockEnd - start), 0, blockEnd - start, start)
    const at = buffer.subarray(0, bytesRead).lastIndexOf(wanted)
    if (at >= 0) return start + at
  }
  return null
}
