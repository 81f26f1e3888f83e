import { spawn, spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { exitCodeOf } from './child_exit.mjs'

const isLinux = process.platform === 'linux'

/** What the system itself must bring, by the names of Debian's packages; some only for the tests. */
const systemPackages = [
  { name: 'chromium', isThere: () => findChromium() !== undefined },
  { name: 'ffmpeg', isThere: () => findProgram('ffmpeg') !== undefined },
  { name: 'libmpv2', isThere: () => hasLibrary('libmpv.so.2') },
  // Node 26 itself won't start without it.
  { name: 'libatomic1', isThere: () => hasLibrary('libatomic.so.1') },
  // The sample provider and some tests make certificates with it.
  { name: 'openssl', isThere: () => findProgram('openssl') !== undefined },
  { name: 'fonts-noto-core', isThere: () => !isLinux || outputOf('fc-list', ':lang=ar') !== '' },
  // The screen on which tests look at the real window.
  { name: 'xvfb', forTests: true, isThere: () => !isLinux || hasVirtualScreen() },
  // It keeps windows above others, and xdotool clicks into those that are no page.
  { name: 'openbox', forTests: true, isThere: () => !isLinux || findProgram('openbox') !== undefined },
  { name: 'xdotool', forTests: true, isThere: () => !isLinux || findProgram('xdotool') !== undefined },
  { name: 'chromium-headless-shell', forTests: true, isThere: () => findHeadlessShell() !== undefined },
]

/** The browser for our window: `QORVANE_CHROMIUM`, or the first one on the PATH. */
export function findChromium() {
  return process.env.QORVANE_CHROMIUM || findProgram('chromium', 'chromium-browser', 'google-chrome')
}

/** The browser's engine without a window, which starts in half the time; else the browser itself. */
export function findTestBrowser() {
  return process.env.QORVANE_CHROMIUM || findHeadlessShell() || findChromium()
}

/** Whether tests can look at the real window. */
export function hasVirtualScreen() {
  return findProgram('Xvfb') !== undefined
}

/** Whether windows there can lie above one another, and be clicked. */
export function hasManagedScreen() {
  return hasVirtualScreen() && findProgram('openbox') !== undefined && findProgram('xdotool') !== undefined
}

const findHeadlessShell = () => findProgram('chromium-headless-shell')

export function missingSystemPackages(forTests = false) {
  const needed = systemPackages.filter((wanted) => forTests || !wanted.forTests)
  return needed.filter(({ isThere }) => !isThere()).map(({ name }) => name)
}

/**
 * Installs them where we may, and else says how: most of the program works without them. `triedFile` remembers a vain
 * try, so that a machine without a network doesn't repeat it at each start.
 */
export async function installSystemPackages(triedFile, forTests = false) {
  let missing = missingSystemPackages(forTests)
  const hasApt = findProgram('apt-get') !== undefined
  const hasTried = existsSync(triedFile) && readFileSync(triedFile, 'utf8') === missing.join(' ')
  if (hasApt && process.getuid() === 0 && missing.length > 0 && !hasTried) {
    console.log(`Installing ${missing.join(', ')} …`)
    await aptGet(['update'])
    await aptGet(['install', '--yes', '--no-install-recommends', ...missing])
    missing = missingSystemPackages(forTests)
    writeFileSync(triedFile, missing.join(' '))
  }
  if (missing.length === 0) return
  console.warn(`Missing on this system, so not everything will work: ${missing.join(', ')}.`)
  if (hasApt) console.warn(`To install: sudo apt-get install --no-install-recommends ${missing.join(' ')}`)
}

function findProgram(...names) {
  const extension = process.platform === 'win32' ? '.exe' : ''
  return names
    .flatMap((name) => process.env.PATH.split(delimiter).map((folder) => join(folder, name + extension)))
    .find((path) => {
      try {
        accessSync(path, constants.X_OK)
        return true
      } catch {
        return false
      }
    })
}

function hasLibrary(name) {
  return !isLinux || outputOf('ldconfig', '-p').includes(name)
}

/** Empty if there is no such program. */
function outputOf(program, argument) {
  // Debian's users don't have the folder of ldconfig on their PATH.
  const env = { ...process.env, PATH: [process.env.PATH, '/usr/sbin', '/sbin'].join(delimiter) }
  return spawnSync(program, [argument], { env, encoding: 'utf8', maxBuffer: 64 * 1024 * 1024 }).stdout ?? ''
}

/** Its own messages tell what goes wrong. */
function aptGet(args) {
  const child = spawn('apt-get', ['--quiet=2', '--option', 'DPkg::Lock::Timeout=300', ...args], {
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    stdio: ['ignore', 'ignore', 'inherit'],
  })
  return exitCodeOf(child)
}
