import { readdir, readFile, realpath, rm } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { sendableError } from '../core/errors/error_data.ts'
import { AppLogger } from '../core/log/logger.ts'
import { localIsoTime } from '../core/text/clock.ts'
import type { FilesService } from '../platform/contracts.ts'
import { replaceFile } from './replace_file.ts'

export class PathOutsideProgram extends Error {
  static {
    sendableError('PathOutsideProgram', this)
  }
  constructor() {
    super("the path lies outside the program's folder")
  }
}

/** Reads and writes files for the page and the workers, all in one folder. */
export class ProgramFiles implements FilesService {
  readonly #folder: string

  constructor(folder: string) {
    this.#folder = folder
  }

  async readText(path: string) {
    try {
      return await readFile(await this.locate(path), 'utf8')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
      throw error
    }
  }

  async writeDiagnosticBundle(text: string) {
    const folder = join(this.#folder, 'documents')
    const [second] = localIsoTime(new Date()).split('.')
    const name = `${bundleName}${second!.replaceAll(':', '-')}.json`
    await replaceFile(join(folder, name), text)
    await removeOlderBundles(folder, name)
    return join(folder, name)
  }

  /** Returns the real path of a file, with links followed: a link in the folder must not lead out of it. */
  async locate(path: string): Promise<string> {
    const wanted = resolve(this.#folder, path)
    if (path.includes('\0') || !isWithin(this.#folder, wanted)) throw new PathOutsideProgram()
    const root = await realpath(this.#folder)
    const folder = await realpath(dirname(wanted))
    const real = await realpath(join(folder, wanted.slice(dirname(wanted).length)))
    if (!isWithin(root, real)) throw new PathOutsideProgram()
    return real
  }
}

const bundleName = 'qorvane-diagnostics-'

async function removeOlderBundles(folder: string, newest: string) {
  try {
    const names = await readdir(folder)
    const older = names.filter((name) => name.startsWith(bundleName) && name.endsWith('.json') && name !== newest)
    await Promise.all(older.map((name) => rm(join(folder, name))))
  } catch (error) {
    AppLogger.warn('an older diagnostic bundle could not be removed', error)
  }
}

function isWithin(folder: string, path: string) {
  const way = relative(folder, path)
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}
