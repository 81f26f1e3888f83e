/**
 * Builds the page into `dist/` if its sources have changed since the last time. Returns a text that changes with the
 * sources.
 */
export function ensurePage(): Promise<string>
/** Does the work unless it was done from the same sources before and `result` is still there. */
export function once(name: string, sources: string, result: string, work: () => Promise<void>): Promise<void>
/** A hash of the files at these paths of the project, tests left out. */
export function hashOf(...paths: string[]): string
/**
 * Waits until nobody else sets up this folder, and then does the work: two first starts at once would delete each
 * other's packages.
 */
export function locked(lock: string, work: () => Promise<void>): Promise<void>
interface Packages {
  readonly [path: string]: {
    readonly optional?: boolean
    readonly os?: readonly string[]
    readonly cpu?: readonly string[]
    readonly libc?: readonly string[]
  }
}
/**
 * The packages that this machine needs. An optional package is needed if it is made for this kind of machine, since
 * another package can't do without it.
 */
export function neededPackages(packages: Packages, machine: { platform: string; arch: string }): [string, object][]
