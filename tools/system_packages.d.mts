/** The browser for our window: `QORVANE_CHROMIUM`, or the first one on the PATH. */
export function findChromium(): string | undefined
/** The browser's engine without a window, where it is installed; else the browser itself. */
export function findTestBrowser(): string | undefined
/** Whether tests can look at the real window. */
export function hasVirtualScreen(): boolean
/** Whether windows there can lie above one another, and be clicked. */
export function hasManagedScreen(): boolean
