import { readFile, realpath } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { sendableError } from '../core/errors/error_data.ts'
import type { FilesService } from '../platform/contracts.ts'

export class PathOutsideProgram extends Error {
  static {
    sendableError('PathOutsideProgram', this)
  }
  constructor() {
    super("the path lies outside the program's folder")
  }
}

/** Files for page and workers, from one folder alone. */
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

  /** The real path, links followed: a link in the folder must not lead out of it. */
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

function isWithin(folder: string, path: string) {
  const way = relative(folder, path)
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}
