/** Builds the page into `dist/` if its sources have changed since the last time. Gives what tells these. */
export function ensurePage(): Promise<string>
/** Does the work unless it was done from the same sources before and `result` is still there. */
export function once(name: string, sources: string, result: string, work: () => Promise<void>): Promise<void>
/** Of the files at these paths of the project, tests left out. */
export function hashOf(...paths: string[]): string
/** One set-up at a time: two first starts would delete each other's packages. */
export function locked(lock: string, work: () => Promise<void>): Promise<void>
interface Packages {
  readonly [path: string]: {
    readonly optional?: boolean
    readonly os?: readonly string[]
    readonly cpu?: readonly string[]
    readonly libc?: readonly string[]
  }
}
/** Of the optional ones only those that are made for this kind of machine: some package can't do without. */
export function neededPackages(packages: Packages, machine: { platform: string; arch: string }): [string, object][]
