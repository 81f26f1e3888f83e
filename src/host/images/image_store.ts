import { createHash } from 'node:crypto'
import { mkdir, readFile, readdir, rename, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { AppLogger } from '../../core/log/logger.ts'
import type { ImageKind } from '../../core/network/images.ts'
import { maxLogos } from '../../features/catalogue/application/logo_prefetcher.ts'
import { maxPlaylists } from '../../features/catalogue/application/playlist_refusals.ts'
import { imageType, isTooLarge } from './image_type.ts'

const stores: Record<ImageKind, { folder: string; maxFiles: number }> = {
  // Room for the logos of all playlists. With less, those of one playlist would push out another's, and all of them
  // would be fetched again at each refresh.
  logo: { folder: 'logos', maxFiles: 1.2 * maxPlaylists * maxLogos },
  art: { folder: 'images', maxFiles: 500 },
}
const dayMs = 24 * 3600_000
const unusedMs = 30 * dayMs

interface StoredPicture {
  readonly kind: ImageKind
  readonly address: string
}

/** The pictures on the disk, those of each kind in a folder of their own. */
export class ImageStore {
  readonly #folder: string
  readonly hasRoom: () => boolean
  readonly #written: Record<ImageKind, number> = { logo: 0, art: 0 }

  constructor(folder: string, hasRoom: () => boolean) {
    this.#folder = folder
    this.hasRoom = hasRoom
  }

  /**
   * Reads a picture. The file's access time tells when it was last used, to the day, and its change time when it was
   * fetched.
   */
  async read({ kind, address }: StoredPicture): Promise<{ picture: Buffer; ageMs: number } | null> {
    const path = this.#path(kind, address)
    try {
      const { atimeMs, mtime } = await stat(path)
      const picture = await readFile(path)
      const now = Date.now()
      if (now - atimeMs > dayMs) await utimes(path, new Date(now), mtime)
      return imageType(picture) === null || isTooLarge(picture) ? null : { picture, ageMs: now - mtime.getTime() }
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') AppLogger.warn('a kept picture could not be read', error)
      return null
    }
  }

  /** Keeps a picture on the disk. A failure is only logged, since the picture can still be shown. */
  async write({ kind, address }: StoredPicture, picture: Buffer) {
    try {
      if (!this.hasRoom()) return
      const path = this.#path(kind, address)
      await mkdir(dirname(path), { recursive: true })
      await writeFile(`${path}.new`, picture)
      await rename(`${path}.new`, path)
      // Pruning leaves room for as many pictures as come until the next pruning.
      const room = Math.floor(stores[kind].maxFiles / 10)
      if (this.#written[kind]++ % room === 0) {
        prune(dirname(path), stores[kind].maxFiles - room).catch((error: unknown) =>
          AppLogger.warn('old pictures could not be deleted', error),
        )
      }
    } catch (error) {
      AppLogger.warn('a picture could not be kept', error)
    }
  }

  async clear() {
    for (const { folder } of Object.values(stores))
      await rm(join(this.#folder, folder), { recursive: true, force: true })
  }

  async countLogos() {
    const files = await listFiles(join(this.#folder, stores.logo.folder))
    return { count: files.length, bytes: files.reduce((sum, { size }) => sum + size, 0) }
  }

  #path(kind: ImageKind, address: string) {
    return join(this.#folder, stores[kind].folder, createHash('sha256').update(address).digest('hex'))
  }
}

/** Lists the files of a folder; none if it doesn't exist. */
async function listFiles(folder: string) {
  const names = await readdir(folder).catch(() => [])
  const files: { path: string; usedAt: number; size: number }[] = []
  // Looking at tens of thousands of files at once would hold up everything else, streams included.
  while (names.length > 0) {
    const some = names.splice(-50).map(async (name) => {
      const path = join(folder, name)
      // The file may have gone meanwhile.
      const file = await stat(path).catch(() => null)
      return { path, usedAt: file?.atimeMs ?? 0, size: file?.size ?? 0 }
    })
    files.push(...(await Promise.all(some)))
  }
  return files
}

async function prune(folder: string, maxFiles: number) {
  const files = await listFiles(folder)
  files.sort((a, b) => b.usedAt - a.usedAt)
  const oldest = Date.now() - unusedMs
  const outdated = files.filter(({ usedAt }, i) => i >= maxFiles || usedAt < oldest)
  for (const { path } of outdated) await rm(path, { force: true })
}
