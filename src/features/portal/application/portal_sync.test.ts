import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startPortal, type RunningPortal } from '../../../../tools/portal/server.ts'
import type { PortalDevice, PortalEntry, PortalFault } from '../../../../tools/portal/portal.ts'
import { FaultSwitches } from '../../../../tools/provider/faults.ts'
import { startProvider, type SampleProvider } from '../../../../tools/provider/provider.ts'
import type { HttpClient } from '../../../core/network/http.ts'
import { configureLogger } from '../../../core/log/logger.ts'
import type { Playlist } from '../../../database/records.ts'
import { untilAborted } from '../../../core/state/until_aborted.ts'
import { fixtureRuntime } from '../../../platform/node/fixture_runtime.ts'
import { PlaylistRefreshes } from '../../catalogue/application/playlist_refreshes.ts'
import { PlaylistManager } from '../../catalogue/application/playlist_manager.ts'
import { PortalSync } from './portal_sync.ts'

let provider: SampleProvider
let portal: RunningPortal
let runtime: Awaited<ReturnType<typeof fixtureRuntime>>
let device: PortalDevice
let lines: string[]
const deviceId = '9F:86:D0:81:88:4C'

beforeEach(async () => {
  lines = []
  configureLogger({ print: (line) => lines.push(line), threshold: 'debug' })
  provider = await startProvider()
  portal = await startPortal()
  runtime = await fixtureRuntime()
  device = portal.deviceOf(deviceId)
  await runtime.settings.set('playlists_on_web_told_v1', true)
  begin()
})
afterEach(async () => {
  vi.useRealTimers()
  for (const { id } of await rows()) await manager.untilIdle(id)
  await portal.close()
  await provider.close()
  await runtime[Symbol.asyncDispose]()
})

let sync: PortalSync
let manager: PlaylistManager
/** The portal's lists arrive once this has resolved. */
let listsMayArrive: Promise<void>
/** Begins anew, as after a restart of the program. */
function begin(address: string | null = portal.address, longestWaitMs?: number) {
  const guides = { refreshPlaylist: async () => ({ channelsImported: 0, programmesImported: 0 }) }
  const refreshes = new PlaylistRefreshes(runtime, guides)
  listsMayArrive = Promise.resolve()
  const http: HttpClient = async (request) => {
    const response = await runtime.http(request)
    if (request.url === `${portal.address}/playlists` && !request.method) await listsMayArrive
    return response
  }
  sync = new PortalSync({ ...runtime, http }, refreshes, address, { wait: async () => {}, longestWaitMs })
  manager = new PlaylistManager(runtime, refreshes, sync)
}

const login = () => ({ host: provider.address, username: 'demo', password: 'demo' })
async function addLocal(more: Partial<Playlist> = {}): Promise<number> {
  const now = new Date()
  const playlist = { name: 'TV', kind: 'xtream', userAgent: 'VLC', createdAt: now, updatedAt: now, ...login() }
  return runtime.database.playlists.insertPlaylist({ ...playlist, ...more })
}
const addRemote = (more: Partial<PortalEntry> = {}) =>
  portal.add(device, { name: 'Web', kind: 'xtream', ...login(), ...more })
const rows = async () => [...(await runtime.database.playlists.selectLivePlaylists())]
const rowOf = (id: number) => runtime.database.playlists.selectPlaylistById(id)
const names = async () => (await rows()).map(({ name }) => name)
const listed = () => device.entries.map(({ name }) => name)
const settled = () => vi.waitUntil(async () => (await runtime.database.playlists.listPending()).length === 0)
/** Adds a playlist that both the device and the portal have, with its content. */
async function addShared(): Promise<{ id: number; entry: PortalEntry }> {
  const entry = addRemote()
  await sync.pullServerPlaylists()
  const row = (await rows()).find(({ remoteId }) => remoteId === entry.id)
  await vi.waitUntil(async () => (await rowOf(row!.id))?.remoteUpdatedAt)
  return { id: row!.id, entry }
}
/** Makes a deletion old enough to be sent: it is held back for some seconds, so that the user can undo it. */
const passHoldBack = (id: number) =>
  runtime.database.playlists.updatePlaylist(id, { pendingSince: new Date(Date.now() - 11_000) })

test('without an address nothing is marked or sent', async () => {
  begin(null)
  const id = await addLocal({ remoteSource: 'portal', remoteId: 7 })
  await manager.renamePlaylist(id, 'New')
  await manager.softDeletePlaylist(id)
  await sync.pullServerPlaylists()
  expect(await rowOf(id)).toMatchObject({ pendingOp: null })
  expect(portal.requests).toEqual([])
})

test('what changes on the device reaches the portal, and no log line holds a login', async () => {
  const id = await addLocal()
  expect(await sync.queueLocalPlaylistsForWeb()).toBe(1)
  await settled()
  expect(device.entries).toMatchObject([{ name: 'TV', username: 'demo' }])
  await manager.renamePlaylist(id, 'Television')
  await vi.waitUntil(() => listed()[0] === 'Television')
  await settled()

  await manager.softDeletePlaylist(id)
  await sync.requestRun()
  await manager.restorePlaylist(id)
  await sync.requestRun()
  expect(portal.requests.filter((request) => request.startsWith('DELETE'))).toEqual([])
  await manager.softDeletePlaylist(id)
  await passHoldBack(id)
  await sync.requestRun()
  expect(listed()).toEqual([])
  expect(await rowOf(id)).toMatchObject({ remoteId: null, pendingOp: null })

  const key = String(runtime.settings.get('portal_key_v1'))
  expect(key).toMatch(/^\d{6}$/)
  expect(lines.filter((line) => line.includes(key) || line.includes('password='))).toEqual([])
})

test('more playlists than are sent at a time all reach the portal', async () => {
  const all = Array.from({ length: 12 }, (_, i) => `TV ${i}`)
  for (const name of all) await addLocal({ name })
  await sync.queueLocalPlaylistsForWeb()
  await vi.waitUntil(() => listed().length === all.length, { timeout: 10_000 })
  expect(listed().toSorted()).toEqual(all.toSorted())
})

test('a playlist that the portal keeps refusing holds up no other', async () => {
  for (let i = 0; i < 10; i++) {
    const { id } = addRemote({ name: `${i}`, manage_source: 'reseller' })
    const pending = { remoteSource: 'reseller', remoteId: id, pendingOp: 'update', pendingSince: new Date(0) }
    await addLocal({ name: `Mine ${i}`, ...pending })
  }
  await addLocal({ name: 'New' })
  await sync.queueLocalPlaylistsForWeb()
  await vi.waitUntil(() => listed().includes('New'))
})

test("a reseller's new password arrives though he refuses the user's new name", async () => {
  const { id, entry } = await addShared()
  portal.change(entry, { manage_source: 'reseller' })
  await sync.pullServerPlaylists()
  await manager.renamePlaylist(id, 'Mine')
  await sync.requestRun()
  portal.change(entry, { name: 'His', password: 'new' })
  await sync.pullServerPlaylists()
  expect(await rowOf(id)).toMatchObject({ name: 'Mine', password: 'new' })
})

test.each(['localhost', 'http://localhost/', ' localhost/c/ '])(
  'a server that the web calls "%s" is one and the same',
  async (written) => {
    const { id, entry } = await addShared()
    const { port } = new URL(provider.address)
    portal.change(entry, { host: written.replace('localhost', `localhost:${port}`) })
    await sync.pullServerPlaylists()
    expect((await rowOf(id))!.host).toBe(`http://localhost:${port}`)
  },
)

test('a deletion that the portal never hears of is purged after some weeks, and never undone', async () => {
  const { id, entry } = await addShared()
  const { channels, playlists } = runtime.database
  const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000)
  portal.faults.add('unavailable')
  await playlists.softDelete(id, daysAgo(20), 'delete')
  await manager.purgeSoftDeleted(daysAgo(7))
  expect(await channels.countChannels(id)).toBe(80)
  await playlists.updatePlaylist(id, { deletedAt: daysAgo(30) })
  await manager.purgeSoftDeleted(daysAgo(7))
  expect(await channels.countChannels(id)).toBe(0)
  await sync.pullServerPlaylists().catch(() => {})
  portal.faults.clear()
  await sync.pullServerPlaylists()
  expect([await names(), listed()]).toEqual([[], []])
  await manager.purgeSoftDeleted(daysAgo(7))
  expect(await rowOf(id)).toBeNull()

  // The portal's address has been taken out of the settings.
  const left = await addLocal({ remoteSource: 'portal', remoteId: entry.id })
  await playlists.softDelete(left, daysAgo(8), 'delete')
  begin(null)
  await manager.purgeSoftDeleted(daysAgo(7))
  expect(await rowOf(left)).toBeNull()
})

test('a change that waits outlives a deletion that is undone', async () => {
  const { id } = await addShared()
  portal.faults.add('unavailable')
  await manager.renamePlaylist(id, 'Renamed')
  await manager.softDeletePlaylist(id)
  await manager.restorePlaylist(id)
  portal.faults.clear()
  begin()
  await sync.pullServerPlaylists()
  expect(listed()).toEqual(['Renamed'])
})

test('what changes on the web arrives, with an import only where the content is another', async () => {
  const local = await addLocal({ name: 'Mine' })
  const { id, entry } = await addShared()
  const imports = () => provider.requests.filter(({ path }) => path.includes('get_live_streams')).length
  await manager.untilIdle(id)
  expect(imports()).toBe(1)
  portal.change(entry, { name: 'Renamed' })
  await sync.pullServerPlaylists()
  expect(await names()).toEqual(['Mine', 'Renamed'])
  portal.change(entry, { name: ' ' })
  await sync.pullServerPlaylists()
  expect(await names()).toEqual(['Mine', '127.0.0.1'])
  expect(imports()).toBe(1)

  const { channels } = runtime.database
  const [channel] = await channels.listChannels(id)
  await channels.setFavorite(channel!.id, true)
  await channels.setCustomName(channel!.id, 'My own')
  const headers = { Cookie: 'session=ann', Referer: 'http://tv' }
  await channels.setCustomHeaders(channel!.id, headers)
  await runtime.database.playlists.updatePlaylist(id, { customHeaders: headers })
  const host = provider.address.replace('127.0.0.1', 'localhost')
  portal.change(entry, { host })
  await sync.pullServerPlaylists()
  await vi.waitUntil(
    async () => (await rowOf(id))?.remoteUpdatedAt?.toISOString().slice(0, 19) === entry.updated_at.slice(0, 19),
  )
  await manager.untilIdle(id)
  expect([(await rowOf(id))?.host, imports()]).toEqual([host, 2])
  const found = await channels.findById(channel!.id)
  expect(found).toMatchObject({ isFavorite: true, customName: 'My own' })
  const left = { Referer: 'http://tv' }
  expect([found?.customHeaders, (await rowOf(id))?.customHeaders], 'a login stays with its host').toEqual([left, left])

  device.entries = []
  await sync.pullServerPlaylists()
  expect(await names()).toEqual(['Mine'])
  device.entries = [entry]
  await sync.pullServerPlaylists()
  expect((await rows()).map((row) => row.id)).toEqual([local, id])
})

test('a new playlist from the web comes with what its provider wants to hear', async () => {
  addRemote({ user_agent: 'Kodi', custom_headers: { 'X-Token': '7' } })
  await sync.pullServerPlaylists()
  expect(await rows()).toMatchObject([{ userAgent: 'Kodi', customHeaders: { 'X-Token': '7' } }])
})

test('where both sides change a playlist, the device wins', async () => {
  const { id, entry } = await addShared()
  portal.faults.add('unavailable')
  await manager.renamePlaylist(id, 'Here')
  portal.change(entry, { name: 'There' })
  portal.faults.clear()
  await sync.pullServerPlaylists()
  expect([await names(), listed()]).toEqual([['Here'], ['Here']])
})

test('a playlist that was deleted on the web goes with what it records, though it has a new name here', async () => {
  const { id } = await addShared()
  const times = { scheduledStartAt: new Date(), scheduledEndAt: new Date(Date.now() + 3_600_000) }
  const { recordings } = runtime.database
  const running = await recordings.insertRecording({
    playlistId: id,
    channelNameAtRecordTime: '',
    status: 'running',
    ...times,
  })
  device.entries.length = 0
  await manager.renamePlaylist(id, 'New')
  await vi.waitUntil(async () => (await rowOf(id))?.deletedAt)
  expect((await recordings.findById(running))!.cancelRequestedAt).not.toBeNull()
})

test('a list fetched before a change was sent does not undo it', async () => {
  const { id } = await addShared()
  const held = Promise.withResolvers<void>()
  listsMayArrive = held.promise
  portal.requests.length = 0
  const pull = sync.pullServerPlaylists()
  await vi.waitUntil(() => portal.requests.at(-1) === 'GET /playlists')
  await manager.renamePlaylist(id, 'Here')
  held.resolve()
  await pull
  await settled()
  expect([await names(), listed()]).toEqual([['Here'], ['Here']])
  expect(portal.requests.at(-1)).toMatch(/^PATCH/)
})

for (const { fault, edit, here, there, waits = false } of [
  { fault: 'unavailable', here: ['New'], there: ['Web'], waits: true },
  { fault: 'noJson', here: ['New'], there: ['Web'], waits: true },
  { fault: 'revokedKey', here: ['New'], there: ['Web'], waits: true },
  { fault: 'refusedContent', here: ['New'], there: ['Web'] },
  { fault: 'unknownEntry', here: [], there: ['Web'] },
  { fault: 'lostAnswer', here: ['New'], there: ['New'], waits: true },
  { fault: 'locked', edit: { locked: true }, here: ['Web'], there: ['Web'] },
  { fault: 'reseller', edit: { manage_source: 'reseller' }, here: ['New'], there: ['Web'], waits: true },
] as { fault: PortalFault; edit?: Partial<PortalEntry>; here: string[]; there: string[]; waits?: boolean }[]) {
  test(`an edit against "${fault}" loses nothing`, async () => {
    const { id, entry } = await addShared()
    if (edit) Object.assign(entry, edit)
    else portal.faults.add(fault)
    await manager.renamePlaylist(id, 'New')
    await sync.requestRun().catch(() => {})
    await vi.waitUntil(async () => ((await rowOf(id))?.pendingOp !== null) === waits)
    await vi.waitUntil(async () => String(await names()) === String(here))
    expect(listed()).toEqual(there)
  })
}

for (const { fault, there } of [
  { fault: 'full', there: [] },
  { fault: 'refusedContent', there: [] },
  { fault: 'lostAnswer', there: ['TV', 'Second'] },
] as { fault: PortalFault; there: string[] }[]) {
  test(`new playlists against "${fault}" stay here, and are there once at most`, async () => {
    await addLocal()
    await addLocal({ name: 'Second' })
    portal.faults.add(fault)
    await sync.queueLocalPlaylistsForWeb()
    await sync.requestRun().catch(() => {})
    portal.faults.clear()
    begin()
    await sync.pullServerPlaylists()
    expect([await names(), listed()]).toEqual([['TV', 'Second'], there])
  })
}

test('a database that came from another device keeps its playlists, and stays linked to what the portal has here', async () => {
  const { id, entry } = await addShared()
  const renamed = addRemote({ name: 'Second' })
  const deleted = addRemote({ name: 'Third' })
  await sync.pullServerPlaylists()
  await vi.waitUntil(async () => (await rows()).every(({ remoteUpdatedAt }) => remoteUpdatedAt))
  const other = portal.deviceOf('00:11:22:33:44:55')
  vi.spyOn(runtime.platform.device, 'getDeviceId').mockResolvedValue(other.id)
  await runtime.settings.remove('portal_key_v1')
  other.entries.push(deleted)
  begin()
  const second = (await rows()).find(({ remoteId }) => remoteId === renamed.id)!
  await manager.renamePlaylist(second.id, 'Mine')
  await sync.pullServerPlaylists()
  await sync.pullServerPlaylists()
  expect(await names()).toEqual(['Web', 'Mine', 'Third'])
  expect(await rowOf(id)).toMatchObject({ remoteId: null, remoteSource: null })

  // From now on only this device's own list on the portal counts.
  other.entries.length = 0
  await sync.pullServerPlaylists()
  expect([await names(), device.entries.includes(entry)]).toEqual([['Web', 'Mine'], true])
})

test('an entry without an id stops no other one, and deletes nothing', async () => {
  const { entry } = await addShared()
  addRemote({ name: 'Second' })
  portal.faults.add('entryWithoutId')
  portal.change(entry, { name: 'Renamed' })
  await sync.pullServerPlaylists()
  expect(await names()).toEqual(['Web', 'Second'])
})

test('what the portal could not take is sent again some minutes later', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const changeWhileOutOfOrder = async (change: () => Promise<unknown>) => {
    portal.faults.add('unavailable')
    await change()
    await sync.requestRun().catch(() => {})
    portal.faults.clear()
    vi.advanceTimersByTime(6 * 60_000)
    await settled()
  }
  const id = await addLocal()
  // The device has no key yet, and gets none while the portal is out of order.
  await changeWhileOutOfOrder(() => sync.queueLocalPlaylistsForWeb())
  expect(listed()).toEqual(['TV'])
  await changeWhileOutOfOrder(() => manager.renamePlaylist(id, 'New'))
  expect(listed()).toEqual(['New'])
})

test('what changed on the web arrives some minutes after the network, but a refused key is not tried again', async () => {
  const { entry } = await addShared()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  portal.faults.add('unavailable')
  portal.change(entry, { name: 'New' })
  await expect(sync.pullServerPlaylists()).rejects.toThrow('server_error')
  vi.advanceTimersByTime(6 * 60_000)
  await vi.waitUntil(() => lines.some((line) => line.includes('still out of reach')))
  portal.faults.clear()
  vi.advanceTimersByTime(6 * 60_000)
  await vi.waitUntil(async () => (await names())[0] === 'New')
  expect(vi.getTimerCount()).toBe(0)

  portal.refuseKey(device)
  await expect(sync.pullServerPlaylists()).rejects.toThrow('portal_key_invalid')
  expect(vi.getTimerCount()).toBe(0)
})

test('a deletion from before the clock was set back is due', async () => {
  const { id } = await addShared()
  await manager.softDeletePlaylist(id)
  await runtime.database.playlists.updatePlaylist(id, { pendingSince: new Date(Date.now() + 40 * 86_400_000) })
  await sync.requestRun()
  expect(listed()).toEqual([])
})

test('an M3U list stays one when its server has no account', async () => {
  provider.faults.set('notFound', { only: 'player_api' })
  const m3u_url = `${provider.address}/get.php?username=demo&password=demo&type=m3u_plus`
  const entry = addRemote({ kind: 'm3u_url', m3u_url, host: undefined, username: undefined, password: undefined })
  await sync.pullServerPlaylists()
  await vi.waitUntil(async () => (await rows())[0]?.remoteUpdatedAt)
  expect(await rows()).toMatchObject([{ kind: 'm3u_url', m3uUrl: m3u_url }])
  portal.change(entry, { m3u_url: `${m3u_url}&output=ts` })
  await sync.pullServerPlaylists()
  expect(await rows()).toMatchObject([{ kind: 'm3u_url', m3uUrl: `${m3u_url}&output=ts` }])
})

test('two checks at once are one, and end when the content is there', async () => {
  addRemote()
  const states: string[] = []
  await Promise.all([sync.checkNow((state) => states.push(state)), sync.checkNow(() => {})])
  expect(portal.requests.filter((request) => request === 'GET /playlists')).toHaveLength(1)
  expect(await rows()).toMatchObject([{ name: 'Web', lastRefreshedAt: expect.any(Date) }])
  expect(states).toEqual(['checking', 'loadingPlaylists', 'idle'])
})

test('a check fails with what stopped the sending, or with the playlist that could not be loaded', async () => {
  const { id, entry } = await addShared()
  portal.faults.add('readOnly')
  await manager.renamePlaylist(id, 'New')
  await expect(sync.checkNow(() => {})).rejects.toMatchObject({ name: 'PortalApiException', code: 'server_error' })
  portal.faults.clear()
  await sync.checkNow(() => {})
  portal.change(entry, { password: 'wrong' })
  const failure = { playlistName: 'New', cause: { name: 'XtreamAuthException' } }
  await expect(sync.checkNow(() => {})).rejects.toMatchObject(failure)
})

for (const { fault, outcome } of [
  { outcome: 'saved' },
  { fault: 'full', outcome: 'noRoom' },
  { fault: 'refusedContent', outcome: 'refused' },
  { fault: 'unavailable', outcome: 'later' },
] as { fault?: PortalFault; outcome: string }[]) {
  test(`a playlist that is to be saved there${fault ? ` against "${fault}"` : ''} ends as "${outcome}"`, async () => {
    const id = await addLocal()
    if (fault) portal.faults.add(fault)
    expect(await sync.savePlaylist(id)).toBe(outcome)
  })
}

test('a new key is used once it is stored, and ends the old one', async () => {
  await sync.pullServerPlaylists()
  const old = device.key
  const write = vi.spyOn(runtime.platform.preferences, 'write').mockResolvedValue(false)
  await expect(sync.rotateKey()).rejects.toMatchObject({ name: 'PortalKeyNotStored' })
  await sync.pullServerPlaylists()
  expect([runtime.settings.get('portal_key_v1'), device.key]).toEqual([old, old])

  write.mockRestore()
  vi.spyOn(runtime.platform.preferences, 'write').mockResolvedValueOnce(false)
  await sync.rotateKey()
  await sync.pullServerPlaylists()
  expect(device.key).not.toBe(old)
  expect(runtime.settings.get('portal_key_v1')).toBe(device.key)
})

test('a device whose key the portal takes no longer has another one as soon as the portal agrees', async () => {
  await sync.pullServerPlaylists()
  portal.refuseKey(device)
  const refusal = { name: 'PortalApiException', code: 'portal_key_invalid' }
  await expect(sync.pullServerPlaylists()).rejects.toMatchObject(refusal)
  await expect(sync.rotateKey()).rejects.toMatchObject(refusal)
  device.isKeyUsed = false
  await sync.pullServerPlaylists()
  expect(runtime.settings.get('portal_key_v1')).toBe(device.key)

  portal.refuseKey(device)
  device.isKeyUsed = false
  await sync.rotateKey()
  await sync.pullServerPlaylists()
  expect(runtime.settings.get('portal_key_v1')).toBe(device.key)
})

for (const fault of ['silent', 'slow'] as const) {
  test(`a "${fault}" portal is given up after one wait for the whole answer`, async () => {
    await sync.pullServerPlaylists()
    begin(portal.address, 1500)
    portal.faults.add(fault)
    portal.requests.length = 0
    await expect(sync.pullServerPlaylists()).rejects.toMatchObject({ name: 'PortalTooSlow' })
    expect(portal.requests).toEqual(['GET /playlists'])
  })
}

test('what the user asks for waits for nothing that runs by itself, and that begins anew afterwards', async () => {
  const { id } = await addShared()
  portal.faults.add('silent')
  const asked = (request: string) => vi.waitUntil(() => portal.requests.at(-1)?.startsWith(request))
  await manager.renamePlaylist(id, 'Renamed')
  await asked('PATCH')
  const change = new AbortController()
  const changed = sync.rotateKey(change.signal)
  await asked('POST /portal/key/rotate')
  change.abort()
  await expect(changed).rejects.toMatchObject({ kind: 'cancelled' })

  const check = sync.checkNow(() => {})
  await asked('PATCH')
  sync.cancelCheck()
  await expect(check).rejects.toMatchObject({ name: 'AbortError' })
  portal.faults.clear()
  await sync.rotateKey()
  await sync.checkNow(() => {})
  expect(listed()).toEqual(['Renamed'])
})

test('many new playlists are imported a few at a time, and the one that the user chooses is the next', async () => {
  const importing = Promise.withResolvers<void>()
  provider.faults.answer = async function (this: FaultSwitches, request, usual) {
    if (request.path.includes('get_live_streams')) await importing.promise
    return FaultSwitches.prototype.answer.call(this, request, usual)
  }
  for (let i = 0; i < 12; i++) addRemote({ name: `${i}`, custom_headers: { 'X-Number': `${i}` } })
  const begun = () =>
    provider.requests.flatMap(({ path, headers }) =>
      path.includes('get_live_streams') ? [Number(headers['x-number'])] : [],
    )
  await sync.pullServerPlaylists()
  // Pulling the same list again fetches nothing twice.
  await sync.pullServerPlaylists()
  await vi.waitUntil(() => begun().length === 3)
  const chosen = (await rows())[9]!
  await runtime.database.playlists.updatePlaylist(chosen.id, { lastUsedAt: new Date() })
  device.entries = device.entries.filter(({ name }) => name !== '0' && name !== '11')
  await sync.pullServerPlaylists()
  importing.resolve()
  await sync.checkNow(() => {})
  expect(begun().slice(0, 3).toSorted()).toEqual([0, 1, 2])
  expect(begun()[3]).toBe(9)
  expect(begun().toSorted((a, b) => a - b)).toEqual([0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10])
})

test('what a restart interrupts is fetched again: films that were on their way, and a playlist that was renamed meanwhile', async () => {
  provider.faults.answer = async function (this: FaultSwitches, request, usual) {
    // The films don't arrive before the program ends.
    if (request.path.includes('get_vod_streams')) await untilAborted(request.signal)
    return FaultSwitches.prototype.answer.call(this, request, usual)
  }
  for (const name of ['A', 'B', 'C', 'D']) addRemote({ name })
  await sync.pullServerPlaylists()
  const asked = (what: string) => provider.requests.filter(({ path }) => path.includes(what)).length
  await vi.waitUntil(() => asked('get_vod_streams') === 3)
  const last = (await rows())[3]!
  await manager.renamePlaylist(last.id, 'Renamed')
  await settled()

  provider.faults.answer = FaultSwitches.prototype.answer
  begin()
  await sync.pullServerPlaylists()
  await vi.waitUntil(async () => (await rows()).every(({ remoteUpdatedAt }) => remoteUpdatedAt), { timeout: 10_000 })
  expect([asked('get_live_streams'), asked('get_vod_streams')]).toEqual([7, 7])
  const count = asked('get_live_streams')
  await sync.checkNow(() => {})
  expect(asked('get_live_streams')).toBe(count)
})
