import { mkdtemp, readFile, rm, writeFile, mkdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { PreferencesFile } from '../../host/preferences.ts'
import { Peer } from '../../platform/calls/peer.ts'
import { wirePair } from '../../platform/calls/fixture_wires.ts'
import type { Platform } from '../../platform/contracts.ts'
import { configureLogger } from '../log/logger.ts'
import { byKey, Container } from '../state/container.ts'
import { adultLockSetting, connectTimeoutSetting, parentalPinSetting, themeModeSetting } from './app_settings.ts'
import { choiceSetting, settingsStore, writeSettingWithReadBack } from './setting.ts'
import { SettingsStore } from './settings_store.ts'

let file: string
let preferences: PreferencesFile
const lines: string[] = []

beforeEach(async () => {
  file = join(await mkdtemp(join(tmpdir(), 'qorvane-settings-')), 'preferences.json')
  preferences = new PreferencesFile(file)
  lines.length = 0
  configureLogger({ print: (line) => lines.push(line) })
})

/** A page or worker with its own copy of the settings. */
async function connect() {
  const [near, far] = wirePair()
  new Peer(far, { preferences })
  const store = await SettingsStore.load(new Peer(near).services<Platform>().preferences)
  return new Container().override(settingsStore, () => store)
}

test('a changed setting reaches everybody at once and survives a restart', async () => {
  const page = await connect()
  const worker = await connect()
  const told = vi.fn<() => void>()
  worker.listen(connectTimeoutSetting, told)
  const saving = writeSettingWithReadBack(page, connectTimeoutSetting, 30)
  expect(page.read(connectTimeoutSetting)).toBe(30)
  expect(await saving).toBe(true)
  await expect.poll(() => worker.read(connectTimeoutSetting)).toBe(30)
  expect(told).toHaveBeenCalledOnce()
  preferences = new PreferencesFile(file)
  expect((await connect()).read(connectTimeoutSetting)).toBe(30)
})

test('a page that is loaded anew while a setting is still being written knows it already', async () => {
  const saving = preferences.write('playback.connect_timeout_seconds', 30)
  expect((await connect()).read(connectTimeoutSetting)).toBe(30)
  await saving
})

test('stored values out of bounds, unknown or damaged', async () => {
  await writeFile(
    file,
    JSON.stringify({
      'playback.connect_timeout_seconds': 90,
      'theme.mode': 'Dark',
      'parental.lock_enabled_v1': 'no',
    }),
  )
  const c = await connect()
  expect([c.read(connectTimeoutSetting), c.read(themeModeSetting), c.read(adultLockSetting)]).toEqual([
    60,
    'appleDark',
    true,
  ])
})

test('a choice for each playlist', async () => {
  const sortSetting = byKey((playlistId: number) => choiceSetting(`sort:${playlistId}`, ['name', 'number'], 'name'))
  const c = await connect()
  await writeSettingWithReadBack(c, sortSetting(1), 'number')
  const after = await connect()
  expect([1, 2].map((playlistId) => after.read(sortSetting(playlistId)))).toEqual(['number', 'name'])
})

/** Cuts off the end of a file, as a power cut or a worn disk may do. */
const damage = async (path: string) => writeFile(path, (await readFile(path, 'utf8')).slice(0, -20))

test.each([
  { when: 'cut off', spoil: damage },
  { when: 'gone', spoil: (path: string) => rm(path) },
])('settings whose file is $when are as they were, and a lock keeps its PIN', async ({ spoil }) => {
  const c = await connect()
  await writeSettingWithReadBack(c, connectTimeoutSetting, 30)
  await writeSettingWithReadBack(c, parentalPinSetting, 'record')
  await writeSettingWithReadBack(c, adultLockSetting, true)
  for (const seconds of [30, 40]) {
    await spoil(file)
    preferences = new PreferencesFile(file)
    const after = await connect()
    const read = [connectTimeoutSetting, adultLockSetting, parentalPinSetting].map((one) => after.read<unknown>(one))
    expect(read).toEqual([seconds, true, 'record'])
    await writeSettingWithReadBack(after, connectTimeoutSetting, 40)
  }
})

test('a PIN is gone once its line, the last one, has been deleted by hand', async () => {
  const c = await connect()
  await writeSettingWithReadBack(c, adultLockSetting, true)
  await writeSettingWithReadBack(c, parentalPinSetting, 'record')
  await writeFile(file, (await readFile(file, 'utf8')).replace(/.*pin_hash.*\n/, ''))
  preferences = new PreferencesFile(file)
  const after = await connect()
  expect([after.read(adultLockSetting), after.read(parentalPinSetting)]).toEqual([true, null])
})

test('settings from before there were copies get theirs at the first start', async () => {
  await writeFile(file, '{"playback.connect_timeout_seconds": 30}')
  await connect()
  await damage(file)
  preferences = new PreferencesFile(file)
  expect((await connect()).read(connectTimeoutSetting)).toBe(30)
})

test('without any readable file everything starts afresh, but locked, and no PIN fits', async () => {
  await writeFile(file, '{"playback.connect_timeout_seconds": 30, "theme')
  const c = await connect()
  const read = async () => {
    const after = await connect()
    return [connectTimeoutSetting, adultLockSetting, parentalPinSetting].map((one) => after.read<unknown>(one))
  }
  expect(await read()).toEqual([10, true, ''])
  preferences = new PreferencesFile(file)
  expect(await read()).toEqual([10, true, ''])
  expect(await writeSettingWithReadBack(c, connectTimeoutSetting, 20)).toBe(true)
  expect(await readFile(`${file}.damaged`, 'utf8')).toContain('theme')
})

test('a file that cannot be written brings the saved value back, with one line about it', async () => {
  const c = await connect()
  await writeSettingWithReadBack(c, connectTimeoutSetting, 20)
  await rm(file)
  await mkdir(file) // a new file can't replace a folder
  const first = writeSettingWithReadBack(c, connectTimeoutSetting, 30)
  const second = writeSettingWithReadBack(c, connectTimeoutSetting, 40)
  expect(c.read(connectTimeoutSetting)).toBe(40)
  expect(await Promise.all([first, second])).toEqual([false, false])
  expect(c.read(connectTimeoutSetting)).toBe(20)
  expect(lines.filter((line) => line.includes('was not persisted; showing the saved value'))).toHaveLength(2)
  await rm(file, { recursive: true })
  expect(await writeSettingWithReadBack(c, connectTimeoutSetting, 50)).toBe(true)
  expect(JSON.parse(await readFile(file, 'utf8'))).toEqual({ 'playback.connect_timeout_seconds': 50 })
})

test('quick writes of one key end with the last one, whatever the host repeats meanwhile', async () => {
  const c = await connect()
  const store = c.read(settingsStore)
  const seen: unknown[] = []
  store.listen('key', () => seen.push(store.get('key')))
  await Promise.all([1, 2, 3, 4].map((value) => store.set('key', value)))
  expect(seen).toEqual([1, 2, 3, 4])
})

test('of three quick changes only the first fails: the last one stays', async () => {
  let writes = 0
  const store = await SettingsStore.load({
    readAll: async () => ({}),
    write: async () => ++writes > 1,
    remove: async () => true,
    listen: async () => {},
  })
  const c = new Container().override(settingsStore, () => store)
  const saves = [11, 12, 13].map((seconds) => writeSettingWithReadBack(c, connectTimeoutSetting, seconds))
  expect(await Promise.all(saves)).toEqual([false, true, true])
  expect(c.read(connectTimeoutSetting)).toBe(13)
  // The second change was outdated before its turn came, and was never written.
  expect(writes).toBe(2)
})
