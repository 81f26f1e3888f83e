import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Device, timeFormats } from './device.ts'

let uptimeSeconds = 0
vi.mock(import('node:os'), async (load) => ({ ...(await load()), uptime: () => uptimeSeconds }))

let folder: string
const device = new Device({} as never, () => {})
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'qorvane-browser-'))
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})

/** Installs an `xdg-open` in front of the system's own, which notes the addresses that it gets. */
const installBrowser = (exitCode: number) =>
  writeFile(join(folder, 'xdg-open'), `#!/bin/sh\nprintf '%s\\n' "$@" >> "${folder}/opened"\nexit ${exitCode}\n`, {
    mode: 0o755,
  })
const opened = () => readFile(join(folder, 'opened'), 'utf8').catch(() => '')

test('the browser gets web addresses alone, as they are', async () => {
  await installBrowser(0)
  const address = 'https://films.test/?a=1&b=$(id);c'
  await device.openInBrowser(address)
  for (const other of ['file:///etc/passwd', 'javascript:alert(1)', '--version', '/etc/passwd'])
    await expect(device.openInBrowser(other)).rejects.toThrow('web address')
  expect(await opened()).toBe(`${address}\n`)
})

test('a browser that doesn’t open is a failure', async () => {
  await installBrowser(3)
  await expect(device.openInBrowser('https://films.test/')).rejects.toThrow('3')
})

test.each([
  ['NTP=yes', 'NTPSynchronized=yes', 10, true],
  ['NTP=yes', 'NTPSynchronized=no', 10, false],
  ['NTP=yes', 'NTPSynchronized=no', 1000, null],
  ['NTP=no', 'NTPSynchronized=no', 10, null],
  ['', 'Failed to connect to bus', 10, null],
])(
  'where the system says "%s %s" %i s after its start, the clock is set: %s',
  async (service, state, seconds, isSet) => {
    await writeFile(join(folder, 'timedatectl'), `#!/bin/sh\necho ${service}\necho ${state}\n`, { mode: 0o755 })
    uptimeSeconds = seconds
    expect(await new Device({} as never, () => {}).isClockSet()).toBe(isSet)
  },
)

test.each([
  [{ LANG: 'en_US.UTF-8', LC_TIME: 'de_DE.UTF-8' }, 'de-DE'],
  [{ LANG: 'fr_FR@euro', LC_TIME: '' }, 'fr-FR'],
  [{ LANG: 'fr_FR', LC_TIME: 'de_DE', LC_ALL: 'en_US.UTF-8' }, 'en-US'],
  [{ LANG: 'C.UTF-8' }, ''],
  [{}, ''],
])('with %o, times are written as in "%s"', (system, formats) => {
  expect(timeFormats(system)).toBe(formats)
})
