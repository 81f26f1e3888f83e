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

  async create(path: string): Promise<RecordingFile> {
    const file = join(this.#documents, path)
    await mkdir(dirname(file), { recursive: true, mode: 0o700 })
    return new GrowingFile(await open(file, 'w', 0o600), this.#room)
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
  bytes = 0
  readonly #file: FileHandle
  readonly #room: Pick<DiskRoom, 'require'>
  #waiting: Uint8Array[] = []
  #waitingBytes = 0

  constructor(file: FileHandle, room: Pick<DiskRoom, 'require'>) {
    this.#file = file
    this.#room = room
  }

  async write(bytes: Uint8Array) {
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

  async #flush() {
    const pieces = this.#waiting
    if (pieces.length === 0) return
    this.#waiting = []
    this.#room.require(this.#waitingBytes)
    this.#waitingBytes = 0
    await this.#file.writeFile(pieces)
  }
}
