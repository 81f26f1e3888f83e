import {
  closeSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { isDiskFull } from '../../core/errors/disk_full.ts'
import { AppLogger } from '../../core/log/logger.ts'
import { adultLockSetting, databaseMendedSetting } from '../../core/settings/app_settings.ts'
import type { PreferencesService } from '../../core/settings/preferences.ts'
import { isRecordingPath } from '../../features/recordings/data/recording_files.ts'
import { damagedFolder, type DiskRoom } from '../../platform/node/disk_room.ts'
import { damageMark } from '../../platform/node/open_database.ts'
import { carryOver } from './carry_over.ts'
import type { RecordedFile } from './lost_rows.ts'

/** How long a restart waits for a page. If none has loaded by then, there is no window that could show a failure. */
const longestStartMs = 15_000

/**
 * Starts the host again once the database is marked as damaged. Waits for a page that is still loading, since it would
 * show the browser's own error. Returns a function that stops the watch.
 */
export function watchForDamage(path: string, hasPage: () => boolean, restart: () => void): () => void {
  const startedAt = performance.now()
  const looking = setInterval(() => {
    if (!existsSync(damageMark(path)) || !(hasPage() || performance.now() - startedAt > longestStartMs)) return
    clearInterval(looking)
    AppLogger.error('the database is damaged: the host starts again to mend it')
    restart()
  }, 1000)
  return () => clearInterval(looking)
}

/**
 * Puts a new database in the place of one that was marked as damaged, with all that can still be read of it. Nobody may
 * have the database open. Returns whether it was damaged. If it can't be mended now, it stays as it is until the next
 * start.
 */
export async function mendDatabase(
  home: string,
  path: string,
  room: DiskRoom,
  preferences: PreferencesService,
): Promise<boolean> {
  // The next start goes on wherever this is interrupted. The mark stays until the new file is complete, and the new
  // file has a name of its own until the old one is out of the way.
  const mended = `${path}.mended`
  const isDamaged = existsSync(damageMark(path))
  try {
    if (isDamaged) {
      const settings = await preferences.readAll()
      build(path, `${path}.new`, room, (settings[adultLockSetting.key] ?? false) !== false)
      renameSync(`${path}.new`, mended)
      await preferences.write(databaseMendedSetting.key, true)
      rmSync(damageMark(path))
    }
    if (existsSync(mended)) {
      keepAside(path, damagedFolder(home), statSync(mended).mtime)
      renameSync(mended, path)
    }
  } catch (error) {
    AppLogger.error('the damaged database could not be mended', error)
  }
  return isDamaged
}

function build(damaged: string, path: string, room: DiskRoom, isLocked: boolean) {
  const recordings = recordedFiles(dirname(damaged))
  room.makeRoom(statSync(damaged, { throwIfNoEntry: false })?.size)
  for (const isScarce of [false, true]) {
    for (const file of [path, `${path}-journal`]) rmSync(file, { force: true })
    try {
      const hasLost = carryOver(damaged, path, { isScarce, isLocked, recordings })
      const what = hasLost ? 'with all that could be read' : 'complete'
      AppLogger.warn(`a new database stands in for the damaged one, ${what}`)
      const file = openSync(path, 'r+')
      fsyncSync(file)
      return closeSync(file)
    } catch (error) {
      if (!isDiskFull(error) || isScarce) throw error
    }
  }
}

function recordedFiles(documents: string): RecordedFile[] {
  const folder = join(documents, 'recordings')
  const paths = existsSync(folder) ? readdirSync(folder).map((name) => `recordings/${name}`) : []
  return paths.filter(isRecordingPath).map((path) => {
    const { size, mtime } = statSync(join(documents, path))
    return { path, bytes: size, endedAt: mtime }
  })
}

const mostKept = 2

/**
 * Moves the damaged file away together with its log, which SQLite would otherwise apply to a new file of the same name.
 */
function keepAside(path: string, folder: string, at: Date) {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const name = `${at.toISOString().replaceAll(':', '-')}.sqlite`
  for (const suffix of ['', '-wal', '-shm']) {
    if (existsSync(path + suffix)) renameSync(path + suffix, join(folder, name + suffix))
  }
  const names = readdirSync(folder).filter((other) => other.endsWith('.sqlite'))
  for (const old of names.sort().slice(0, -mostKept)) {
    for (const suffix of ['', '-wal', '-shm']) rmSync(join(folder, old + suffix), { force: true })
  }
}
