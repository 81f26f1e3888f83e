import { spawn, spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, readFileSync, realpathSync, statSync, writeFileSync } from 'node:fs'
import { delimiter, join, posix, win32 } from 'node:path'
import { exitCodeOf } from './child_exit.mjs'

const isLinux = process.platform === 'linux'

/** A library without which Node 26 itself won't start. */
export const libraryOfNode = 'libatomic1'

/** What the system itself must bring, by the names of Debian's packages; some only for the tests. */
const systemPackages = [
  { name: 'chromium', isThere: () => findChromium() !== undefined },
  { name: 'ffmpeg', isThere: () => findProgram('ffmpeg') !== undefined },
  { name: 'libmpv2', isThere: () => hasLibrary('libmpv.so.2') },
  { name: libraryOfNode, isThere: () => hasLibrary('libatomic.so.1') },
  // The sample provider and some tests make certificates with openssl.
  { name: 'openssl', isThere: () => findProgram('openssl') !== undefined },
  { name: 'fonts-noto-core', isThere: () => !isLinux || outputOf('fc-list', ':lang=ar') !== '' },
  // The screen on which tests look at the real window.
  { name: 'xvfb', forTests: true, isThere: () => !isLinux || hasVirtualScreen() },
  // Tests need openbox to lay windows above one another, and xdotool to click in Chromium's own windows.
  { name: 'openbox', forTests: true, isThere: () => !isLinux || findProgram('openbox') !== undefined },
  { name: 'xdotool', forTests: true, isThere: () => !isLinux || findProgram('xdotool') !== undefined },
  { name: 'chromium-headless-shell', forTests: true, isThere: () => findHeadlessShell() !== undefined },
]

/** How each system installs these packages, and which of them have another name there. */
const managers = {
  'apt-get': { install: 'sudo apt-get install --no-install-recommends' },
  dnf: {
    install: 'sudo dnf install',
    names: {
      ffmpeg: 'ffmpeg-free',
      libmpv2: 'mpv-libs',
      [libraryOfNode]: 'libatomic',
      'fonts-noto-core': 'google-noto-sans-arabic-vf-fonts',
      xvfb: 'xorg-x11-server-Xvfb',
      'chromium-headless-shell': 'chromium-headless',
    },
  },
  pacman: {
    install: 'sudo pacman -S',
    names: {
      libmpv2: 'mpv',
      [libraryOfNode]: 'gcc-libs',
      'fonts-noto-core': 'noto-fonts',
      xvfb: 'xorg-server-xvfb',
      'chromium-headless-shell': 'chromium',
    },
  },
  brew: { install: 'brew install', names: { chromium: 'google-chrome', 'chromium-headless-shell': 'google-chrome' } },
  winget: {
    install: 'winget install',
    names: {
      chromium: 'Google.Chrome',
      'chromium-headless-shell': 'Google.Chrome',
      ffmpeg: 'Gyan.FFmpeg',
      openssl: 'ShiningLight.OpenSSL.Light',
    },
  },
}

/**
 * What the user types to install the missing packages. `isKnown` tells which of them his system has, by Debian's names.
 */
export function installCommand(missing, manager, isKnown = () => true) {
  const { install, names = {} } = managers[manager]
  const known = missing.filter(isKnown)
  const commands = known.length > 0 ? [[install, ...new Set(known.map((name) => names[name] ?? name))].join(' ')] : []
  // Ubuntu has Chromium as a snap alone.
  if (missing.includes('chromium') && !isKnown('chromium')) commands.push('sudo snap install chromium')
  return commands.join(' && ')
}

/** The browsers that can show our window, the best first: `QORVANE_CHROMIUM` alone, or all that are installed. */
export function findBrowsers() {
  if (process.env.QORVANE_CHROMIUM) return [process.env.QORVANE_CHROMIUM]
  const places = browserPlaces(process.platform, process.env).filter(isProgram)
  // Many browsers have several names for one program. Snaps are told apart by their own names, since all of them are
  // links to the program that starts snaps.
  const programs = places.map((path) => (path.startsWith('/snap/') ? path : realpathSync(path)))
  return places.filter((_, i) => programs.indexOf(programs[i]) === i)
}

export const findChromium = () => findBrowsers()[0]

/** Where browsers with Chromium's engine may be. */
export function browserPlaces(platform, env) {
  const isWindows = platform === 'win32'
  const { join, delimiter } = isWindows ? win32 : posix
  const best = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']
  const names = [...best, 'microsoft-edge', 'brave-browser', 'brave']
  const path = (env.PATH ?? '').split(delimiter)
  // Not every shell of Ubuntu has the folder of snaps on its PATH.
  if (platform === 'linux') path.push('/snap/bin')
  const onPath = names.flatMap((name) => path.map((folder) => join(folder, isWindows ? `${name}.exe` : name)))
  if (isWindows) {
    const folders = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].filter(Boolean)
    const files = [
      'Chromium/Application/chrome.exe',
      'Google/Chrome/Application/chrome.exe',
      'Microsoft/Edge/Application/msedge.exe',
      'BraveSoftware/Brave-Browser/Application/brave.exe',
    ]
    return [...onPath, ...files.flatMap((file) => folders.map((folder) => join(folder, file)))]
  }
  if (platform === 'darwin') {
    const folders = ['/Applications', join(env.HOME ?? '/', 'Applications')]
    const apps = ['Chromium', 'Google Chrome', 'Microsoft Edge', 'Brave Browser']
    return [...onPath, ...apps.flatMap((app) => folders.map((folder) => `${folder}/${app}.app/Contents/MacOS/${app}`))]
  }
  return onPath
}

/** The browser's engine without a window, which starts in half the time; else the browser itself. */
export function findTestBrowser() {
  return process.env.QORVANE_CHROMIUM || findHeadlessShell() || findChromium()
}

/** Whether tests can look at the real window. */
export function hasVirtualScreen() {
  return findProgram('Xvfb') !== undefined
}

/** Whether windows on the virtual screen can lie above one another, and be clicked. */
export function hasManagedScreen() {
  return hasVirtualScreen() && findProgram('openbox') !== undefined && findProgram('xdotool') !== undefined
}

const findHeadlessShell = () => findProgram('chromium-headless-shell')

export function missingSystemPackages(forTests = false) {
  const needed = systemPackages.filter((wanted) => forTests || !wanted.forTests)
  return needed.filter(({ isThere }) => !isThere()).map(({ name }) => name)
}

export const mayInstallSystemPackages = () => findProgram('apt-get') !== undefined && process.getuid() === 0

/**
 * Installs the missing packages. `triedFile` remembers a vain try, so that a machine without a network doesn't repeat
 * it at each start.
 */
export async function installSystemPackages(triedFile, forTests = false) {
  const missing = missingSystemPackages(forTests)
  const hasTried = existsSync(triedFile) && readFileSync(triedFile, 'utf8') === missing.join(' ')
  if (missing.length === 0 || hasTried) return
  console.log(`Installing ${missing.join(', ')} …`)
  await aptGet(['update'])
  // apt-get installs nothing at all if it doesn't know one of the packages.
  await aptGet(['install', '--yes', '--no-install-recommends', ...missing.filter(knownToApt(missing))])
  writeFileSync(triedFile, missingSystemPackages(forTests).join(' '))
}

/** Warns of missing packages. Most of the program works without them. */
export function tellMissing(missing) {
  console.warn(`Missing on this system, so not everything will work: ${missing.join(', ')}.`)
  const own = { darwin: 'brew', win32: 'winget' }[process.platform]
  const manager = own ?? ['apt-get', 'dnf', 'pacman'].find((name) => findProgram(name) !== undefined)
  const isKnown = manager === 'apt-get' ? knownToApt(missing) : undefined
  const command = manager && installCommand(missing, manager, isKnown)
  if (command) console.warn(`To install: ${command}`)
}

/**
 * Returns a function that tells whether apt knows a package. Before its first update apt knows none, and then all count
 * as known. Also asks for `chromium-browser`, which shows on Ubuntu that apt was updated, even if it lacks all these
 * packages.
 */
function knownToApt(names) {
  const known = outputOf('apt-cache', 'show', '--no-all-versions', 'chromium-browser', ...names).match(
    /(?<=^Package: ).+/gm,
  )
  return (name) => !known || known.includes(name)
}

export function findProgram(name) {
  const file = process.platform === 'win32' ? `${name}.exe` : name
  return process.env.PATH.split(delimiter)
    .map((folder) => join(folder, file))
    .find(isProgram)
}

function isProgram(path) {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}

function hasLibrary(name) {
  const known = isLinux ? outputOf('ldconfig', '-p') : ''
  // On a system without a list of its libraries, each one counts as installed.
  return known === '' || known.includes(name)
}

/** What a program prints; empty if there is no such program. */
function outputOf(program, ...args) {
  // Debian's users don't have the folder of ldconfig on their PATH.
  const env = { ...process.env, PATH: [process.env.PATH, '/usr/sbin', '/sbin'].join(delimiter) }
  return spawnSync(program, args, { env, encoding: 'utf8', maxBuffer: 64 * 1024 * 1024 }).stdout ?? ''
}

/** Runs apt-get, whose own messages tell what goes wrong. */
function aptGet(args) {
  const child = spawn('apt-get', ['--quiet=2', '--option', 'DPkg::Lock::Timeout=300', ...args], {
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    stdio: ['ignore', 'ignore', 'inherit'],
  })
  return exitCodeOf(child)
}
