/** Builds the page into `dist/` if its sources have changed since the last time. */
export function ensurePage(): Promise<void>
