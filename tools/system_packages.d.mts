/** The browsers that can show our window, the best first. */
export function findBrowsers(): string[]
/** The best browser that can show our window. */
export function findChromium(): string | undefined
/** Where the program with this name is on the PATH. */
export function findProgram(name: string): string | undefined
/** The browser's engine without a window, where it is installed; else the browser itself. */
export function findTestBrowser(): string | undefined
/** Whether tests can look at the real window. */
export function hasVirtualScreen(): boolean
/** Whether windows on the virtual screen can lie above one another, and be clicked. */
export function hasManagedScreen(): boolean
/** Where browsers with Chromium's engine may be on a system. */
export function browserPlaces(platform: string, env: Record<string, string | undefined>): string[]
/** What the user types to install these packages, which have Debian's names here. */
export function installCommand(names: string[], manager: string, isKnown?: (name: string) => boolean): string
