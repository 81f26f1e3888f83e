import { mkdirSync, mkdtempSync, rmSync, utimesSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { locked, neededPackages } from './setup.mjs'
import { browserPlaces, installCommand } from './system_packages.mjs'

const packages = {
  '': {},
  vite: {},
  'bundler-linux': { optional: true, os: ['linux'], cpu: ['x64'], libc: ['glibc'] },
  'bundler-musl': { optional: true, os: ['linux'], cpu: ['x64'], libc: ['musl'] },
  'bundler-mac': { optional: true, os: ['darwin'], cpu: ['arm64'] },
  'any-mac': { optional: true, os: ['darwin'] },
  // An optional package that names no system is used only by packages for other kinds of machine.
  helper: { optional: true },
}

test.each([
  ['linux', 'x64', ['vite', 'bundler-linux']],
  ['darwin', 'arm64', ['vite', 'bundler-mac', 'any-mac']],
  ['darwin', 'x64', ['vite', 'any-mac']],
])('nothing works on %s %s without its own binaries', (platform, arch, names) => {
  expect(neededPackages(packages, { platform, arch }).map(([name]) => name)).toEqual(names)
})

test.each([
  [
    'linux',
    { PATH: '/usr/bin:/opt/bin' },
    ['/usr/bin/chromium', '/snap/bin/chromium', '/opt/bin/google-chrome-stable'],
  ],
  [
    'darwin',
    { PATH: '/usr/bin', HOME: '/Users/ada' },
    [
      '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
      '/Users/ada/Applications/Brave Browser.app/Contents/MacOS/Brave Browser',
    ],
  ],
  [
    'win32',
    { PATH: 'C:\\Windows;D:\\bin', ProgramFiles: 'C:\\Program Files', LOCALAPPDATA: 'C:\\Users\\ada\\AppData\\Local' },
    [
      'D:\\bin\\chromium.exe',
      'C:\\Users\\ada\\AppData\\Local\\Google\\Chrome\\Application\\chrome.exe',
      'C:\\Program Files\\Microsoft\\Edge\\Application\\msedge.exe',
    ],
  ],
])('browsers are found where %s keeps them', (platform, env, places) => {
  const found = browserPlaces(platform, env)
  // The best browser comes first.
  expect(found.filter((place) => places.includes(place))).toEqual(places)
})

const missing = ['chromium', 'ffmpeg', 'libatomic1']
test.each([
  ['Debian', 'apt-get', missing, 'sudo apt-get install --no-install-recommends chromium ffmpeg libatomic1'],
  [
    'Ubuntu',
    'apt-get',
    ['ffmpeg', 'libatomic1'],
    'sudo apt-get install --no-install-recommends ffmpeg libatomic1 && sudo snap install chromium',
  ],
  ['Fedora', 'dnf', missing, 'sudo dnf install chromium ffmpeg-free libatomic'],
  ['Arch', 'pacman', missing, 'sudo pacman -S chromium ffmpeg gcc-libs'],
  ['macOS', 'brew', ['chromium', 'ffmpeg'], 'brew install google-chrome ffmpeg'],
  ['Windows', 'winget', ['chromium', 'ffmpeg'], 'winget install Google.Chrome Gyan.FFmpeg'],
])('on %s the user is told what to type', (_, manager, known, command) => {
  const wanted = manager === 'apt-get' ? missing : known
  expect(installCommand(wanted, manager, (name) => known.includes(name))).toBe(command)
})

test('a set-up that was cut off blocks no later one, whatever the clock says; one that goes on does', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'qorvane-setup-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const lock = join(folder, 'lock')
  mkdirSync(lock)
  const tomorrow = new Date(Date.now() + 86_400_000)
  utimesSync(lock, tomorrow, tomorrow)
  const said = vi.spyOn(console, 'log').mockImplementation(() => {})
  let seconds = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => 1000 * (seconds += 3))
  const ran: string[] = []
  let second: Promise<void> | undefined
  await locked(lock, async () => {
    clock.mockRestore()
    ran.push('first begins')
    second = locked(lock, async () => void ran.push('second'))
    await vi.waitUntil(() => said.mock.calls.length === 2)
    ran.push('first ends')
  })
  await second
  expect(ran).toEqual(['first begins', 'first ends', 'second'])
})
