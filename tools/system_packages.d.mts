/** The browser for our window: `QORVANE_CHROMIUM`, or the first one on the PATH. */
export function findChromium(): string | undefined
