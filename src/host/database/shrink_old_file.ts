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
 * Writes a file from an earlier version anew once a third of it is empty. Only the new file can give single pages back
 * to the disk. The writing takes some seconds, and is given up as soon as anybody else wants to write.
 */
export async function shrinkOldFile(path: string, place: WritePlace, room: DiskRoom) {
  const { auto_vacuum: canShrink, freelist_count: empty, page_count: all, page_size: size } = readFacts(path)
  // Writing the file anew takes a copy beside it, and another one in its log.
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
