/** Builds the page into `dist/` if its sources have changed since the last time. */
export function ensurePage(): Promise<void>
/** Does the work unless it was done from the same sources before and `result` is still there. */
export function once(name: string, sources: string, result: string, work: () => Promise<void>): Promise<void>
/** Of the files at these paths of the project, tests left out. */
export function hashOf(...paths: string[]): string
