/** The browser for our window: `QORVANE_CHROMIUM`, or the first one on the PATH. */
export function findChromium(): string | undefined
/** The same engine without a window, where it is installed. */
export function findTestBrowser(): string | undefined
/** Whether tests can look at the real window. */
export function hasVirtualScreen(): boolean
/** Whether windows there can lie above one another, and be clicked. */
export function hasManagedScreen(): boolean
