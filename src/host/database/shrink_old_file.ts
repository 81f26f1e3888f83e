import { execFile } from 'node:child_process'
import { dirname } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { AppLogger } from '../../core/log/logger.ts'
import type { DiskRoom } from '../../platform/node/disk_room.ts'
import type { WritePlace } from './write_place.ts'

const program = fileURLToPath(new URL('vacuum.ts', import.meta.url))

/**
 * Files from earlier versions can't give single pages back to the disk. Once a third of such a file is empty, it is written
 * anew and can from then on. That takes some seconds, and is given up as soon as anybody wants to write.
 */
export async function shrinkOldFile(path: string, place: WritePlace, room: DiskRoom) {
  const { auto_vacuum: canShrink, freelist_count: empty, page_count: all, page_size: size } = readFacts(path)
  // It takes a copy beside the file, and one in its log.
  if (canShrink || empty! * 3 < all! || !room.hasSpare(2 * (all! - empty!) * size!)) return
  await place.lend(async (wanted) => {
    const env = { ...process.env, SQLITE_TMPDIR: dirname(path) }
    await promisify(execFile)(process.execPath, [program, path], { signal: wanted, killSignal: 'SIGKILL', env })
    AppLogger.info('the database has given its empty room back to the disk')
  })
}

function readFacts(path: string): Record<string, number | undefined> {
  using db = new DatabaseSync(path)
  const names = ['auto_vacuum', 'freelist_count', 'page_count', 'page_size']
  return Object.assign({}, ...names.map((name) => db.prepare(`PRAGMA ${name}`).get())) as Record<string, number>
}
