import { AppLogger } from '../../../core/log/logger.ts'

const told = new Set<string>()

/**
 * Mends a fault of a library by means of its private parts. If an upgrade has changed these, the fault is back: it is
 * logged once, and the picture goes on.
 */
export function mend<T>(fault: string, how: () => T): T | null {
  try {
    return how()
  } catch (error) {
    if (!told.has(fault)) AppLogger.error(`no longer mended: ${fault}`, error)
    told.add(fault)
    return null
  }
}

/** Gives an object the type of its private parts. Throws if one of the paths, such as "buffers.audio", is missing. */
export function withParts<T>(owner: object, ...paths: string[]): T {
  for (const path of paths) {
    let part: unknown = owner
    for (const name of path.split('.')) {
      part = (part as Readonly<Record<string, unknown>> | null)?.[name]
      if (part === undefined) throw new Error(`nothing is called ${path}`)
    }
  }
  return owner as T
}
