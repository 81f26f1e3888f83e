import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startProvider, type SampleProvider } from '../../../../tools/provider/provider.ts'
import { catalogue } from '../../../platform/services.ts'
import { configureLogger } from '../../../core/log/logger.ts'
import { HttpFailure } from '../../../core/network/http.ts'
import { loading } from '../../../core/state/async.ts'
import { Container } from '../../../core/state/container.ts'
import type { CatalogueServices } from '../../../platform/contracts.ts'
import { Peer } from '../../../platform/calls/peer.ts'
import { wirePair } from '../../../platform/calls/fixture_wires.ts'
import { fixtureRuntime } from '../../../platform/node/fixture_runtime.ts'
import { XtreamNetworkException } from '../import_errors.ts'
import { AddPlaylistController } from './add_playlist_controller.ts'
import { ImportCancelled, importPhases, noProgress, packImport } from './playlist_import.ts'
import {
  importProgressState,
  playlistImportState,
  requestImportCancel,
  submitPlaylistImport,
} from './playlist_import_state.ts'
import { PlaylistRefreshes } from './playlist_refreshes.ts'
import { PlaylistLimitReached } from './playlist_refusals.ts'
import { addPlaylist, PlaylistManager, type PlaylistDraft } from './playlist_manager.ts'

let provider: SampleProvider
let runtime: Awaited<ReturnType<typeof fixtureRuntime>>
let controller: AddPlaylistController
/** The guide refreshes that imports have asked for, in order. Each runs until its `finish` is called. */
let guides: { finish: () => void }[]
const pages: Peer[] = []

beforeEach(async () => {
  configureLogger({ print: () => {} })
  provider = await startProvider()
  runtime = await fixtureRuntime()
  guides = []
  const guide = {
    refreshPlaylist: () =>
      new Promise<{ channelsImported: number; programmesImported: number }>((resolve) =>
        guides.push({ finish: () => resolve({ channelsImported: 1, programmesImported: 9 }) }),
      ),
  }
  controller = new AddPlaylistController(runtime, new PlaylistRefreshes(runtime, guide), guide)
})
afterEach(async () => {
  for (const page of pages.splice(0)) page.close()
  await provider.close()
  await runtime[Symbol.asyncDispose]()
})

/** Opens another page, as after a reload. */
function openPage(): Container {
  const [worker, page] = wirePair()
  new Peer(worker, { playlistImport: controller })
  const peer = new Peer(page)
  pages.push(peer)
  return new Container().override(catalogue, () => peer.services<CatalogueServices>())
}

const until = (isReached: () => unknown) => vi.waitUntil(isReached, { timeout: 20_000, interval: 5 })

const account = (): PlaylistDraft => ({
  name: 'TV',
  kind: 'xtream',
  host: provider.address,
  username: 'demo',
  password: 'demo',
  m3uUrl: null,
  userAgent: '',
  epgUrl: ' http://host/guide ',
})
const playlistCount = async () => (await runtime.database.playlists.selectLivePlaylists()).length
const statuses = (c: Container) => importPhases.map((phase) => c.read(importProgressState)[phase].status).join(' ')

test('an import goes on when its page is gone, and the next page shows it', async () => {
  const first = openPage()
  const submitted = submitPlaylistImport(first, account())
  expect(first.read(playlistImportState)?.status).toBe('loading')
  await until(() => first.read(importProgressState).epg.status === 'running')
  pages[0]!.close()
  await submitted

  const second = openPage()
  await until(() => second.read(importProgressState).epg.status === 'running')
  expect(second.read(playlistImportState)).toEqual({ status: 'loading' })
  expect(second.read(importProgressState)).toMatchObject({
    channels: { status: 'complete', count: 80 },
    movies: { status: 'complete', count: 60 },
    series: { status: 'complete', count: 20 },
  })
  guides[0]!.finish()
  await until(() => second.read(playlistImportState)?.status === 'data')
  expect(second.read(playlistImportState)).toMatchObject({ value: { report: { channelsAdded: 80 }, warnings: [] } })
  expect(second.read(importProgressState).epg).toEqual({ status: 'complete', count: 9 })
  const [playlist] = await runtime.database.playlists.selectLivePlaylists()
  expect(playlist).toMatchObject({ name: 'TV', userAgent: 'VLC/3.0.20 LibVLC/3.0.20' })
  expect(await runtime.database.epgSources.selectSources(playlist!.id)).toMatchObject([{ url: 'http://host/guide' }])
})

/** The provider's action for each part of an import. */
const requestOf = {
  channels: 'get_live_streams',
  movies: 'get_vod_streams',
  series: 'get_series_categories',
  epg: 'none',
}
const countAsked = (phase: keyof typeof requestOf) =>
  provider.requests.filter(({ path }) => path.includes(requestOf[phase])).length

test.each(['channels', 'movies', 'series', 'epg'] as const)(
  'an import that is cancelled while it loads %s ends at once, and leaves nothing behind',
  async (phase) => {
    const page = openPage()
    provider.faults.set('stalledBody', { only: requestOf[phase] })
    const submitted = submitPlaylistImport(page, account())
    await until(() => guides.length || countAsked(phase))
    expect(await playlistCount()).toBe(1)
    await requestImportCancel(page)
    await submitted
    await until(() => page.read(playlistImportState)?.status === 'error')
    expect(page.read(playlistImportState)).toMatchObject({ error: expect.any(ImportCancelled) })
    const cancelled = { status: 'failed', error: expect.any(ImportCancelled) }
    expect(page.read(importProgressState)).toMatchObject({ [phase]: cancelled, epg: cancelled })
    expect(await playlistCount()).toBe(0)
  },
)

const countAll = async (id: number) => {
  const { channels, movies, series } = runtime.database
  return Promise.all([channels.countChannels(id), movies.countMovies(id), series.countSeries(id)])
}
const finishedGuide = { refreshPlaylist: async () => ({ channelsImported: 1, programmesImported: 9 }) }
/** Starts the services anew, as a restart of the program does. */
function startAgain(http = runtime.http) {
  const started = { ...runtime, http }
  const refreshes = new PlaylistRefreshes(started, finishedGuide)
  controller = new AddPlaylistController(started, refreshes, finishedGuide, undefined, [1])
  return new PlaylistManager(started, refreshes)
}

test.each([
  { first: 'channels', second: 'channels', third: [0, 0, 0] },
  { first: 'movies', second: 'movies', third: [80, 0, 20] },
  { first: 'series', second: 'series', third: [80, 60, 0] },
  { first: 'channels', second: 'movies', third: [80, 60, 20] },
] as const)(
  'the program ends with the $first, then with the $second: the third start has $third, and a refresh brings all',
  async ({ first, second, third }) => {
    const { playlists } = runtime.database
    provider.faults.set('stalledBody', { only: requestOf[first] })
    startAgain()
    const ended = [controller.submit(account())]
    await until(() => countAsked(first))
    const [id] = await playlists.listIncomplete()
    provider.faults.set('stalledBody', { only: requestOf[second] })
    startAgain()
    ended.push(controller.resume([id!]))
    await until(() => countAsked(second) === (first === second ? 2 : 1))

    provider.faults.clear()
    const manager = startAgain()
    await controller.resume(await playlists.listIncomplete())
    expect([countAsked(second), await countAll(id!), await playlists.listIncomplete()]).toEqual([2, third, []])
    await manager.refreshPlaylist(id!)
    await manager.untilIdle(id!)
    expect(await countAll(id!)).toEqual([80, 60, 20])
    await playlists.softDelete(id!)
    await Promise.all(ended)
  },
)

test.each(['channels', 'movies', 'series', 'epg'] as const)(
  'an import from an earlier start that is cancelled while it loads %s ends, and a refresh brings the rest',
  async (phase) => {
    const { playlists } = runtime.database
    const id = await addPlaylist(runtime.database, account())
    provider.faults.set('stalledBody', { only: requestOf[phase] })
    const page = openPage()
    const resumed = controller.resume([id])
    await until(() => guides.length || countAsked(phase))
    await requestImportCancel(page)
    await resumed
    await until(() => page.read(playlistImportState)?.status === 'error')
    expect(page.read(playlistImportState)).toMatchObject({ error: { name: 'ImportCancelled', isKept: true } })
    expect([await playlistCount(), await playlists.listIncomplete()]).toEqual([1, []])
    // The cancelled import ends its requests. By their own time limit they would end much later.
    await vi.waitUntil(() => provider.requests.every(({ closedAt }) => closedAt), { timeout: 10_000 })

    provider.faults.clear()
    const before = provider.requests.length
    const manager = startAgain()
    await controller.resume(await playlists.listIncomplete())
    expect(provider.requests.length).toBe(before)
    await manager.refreshPlaylist(id)
    await manager.untilIdle(id)
    expect(await countAll(id)).toEqual([80, 60, 20])
  },
)

test('a start fetches what is missing alone, and does so at the next one where the provider is away', async () => {
  const { playlists } = runtime.database
  provider.faults.set('brokenBody', { only: 'get_vod_streams' })
  // A provider without series is asked for them once.
  provider.faults.set('emptyList', { only: 'get_series' })
  startAgain()
  await controller.submit(account())
  const [id] = await playlists.listIncomplete()
  expect(await countAll(id!)).toEqual([80, 0, 0])

  provider.faults.clear()
  const before = provider.requests.length
  startAgain(async () => {
    throw new HttpFailure('connectionError', 'no network yet')
  })
  await controller.resume([id!])
  startAgain()
  await controller.resume(await playlists.listIncomplete())
  expect(await countAll(id!)).toEqual([80, 60, 0])
  expect(provider.requests.slice(before).map(({ path }) => /get_\w+/.exec(path)?.[0])).toEqual([
    'get_vod_categories',
    'get_vod_streams',
  ])
  expect(await playlists.listIncomplete()).toEqual([])
})

test('a playlist that is deleted while its import goes on, and comes back, is completed by the next start', async () => {
  const { playlists } = runtime.database
  const id = await addPlaylist(runtime.database, account())
  provider.faults.set('stalledBody', { only: requestOf.movies })
  for (const times of [1, 2]) {
    startAgain()
    const resumed = controller.resume(await playlists.listIncomplete())
    await until(() => countAsked('movies') === times)
    await playlists.softDelete(id)
    await resumed
    await playlists.restoreDeleted(id)
  }
  provider.faults.clear()
  startAgain()
  await controller.resume(await playlists.listIncomplete())
  expect(await countAll(id)).toEqual([80, 60, 20])
})

test.each([
  { ends: ['closed with movies', 'closed with movies'], films: 60 },
  { ends: ['crashed with movies', 'closed with movies', 'crashed with movies'], films: 60 },
  { ends: ['crashed with movies', 'crashed with movies', 'closed with series'], films: 0 },
])('after a program that has $ends, the next start has $films films', async ({ ends, films }) => {
  const { playlists } = runtime.database
  const id = await addPlaylist(runtime.database, account())
  const ended: Promise<unknown>[] = []
  for (const [past, end] of ends.entries()) {
    const part = end.endsWith('movies') ? 'movies' : 'series'
    provider.faults.set('stalledBody', { only: requestOf[part] })
    startAgain()
    ended.push(controller.resume([id]))
    await until(() => countAsked('movies') + countAsked('series') > past)
    if (end.startsWith('closed')) await playlists.forgetBegunParts()
  }
  provider.faults.clear()
  startAgain()
  await controller.resume(await playlists.listIncomplete())
  expect(await countAll(id)).toEqual([80, films, 20])
  await playlists.softDelete(id)
  await Promise.all(ended)
})

test('what the end of the program has interrupted goes on with the next start', async () => {
  const { playlists, movies } = runtime.database
  provider.faults.set('stalledBody', { only: 'get_vod_streams' })
  const first = submitPlaylistImport(openPage(), account())
  await until(() => provider.requests.some(({ path }) => path.includes('get_vod_streams')))
  const [id] = await playlists.listIncomplete()
  expect(await movies.countMovies(id!)).toBe(0)

  provider.faults.clear()
  const guide = { refreshPlaylist: async () => ({ channelsImported: 1, programmesImported: 9 }) }
  controller = new AddPlaylistController(runtime, new PlaylistRefreshes(runtime, guide), guide)
  const page = openPage()
  await controller.resume([id!])
  await until(() => page.read(playlistImportState)?.status === 'data')
  expect(statuses(page)).toBe('complete complete complete complete')
  expect(page.read(importProgressState).channels.count).toBe(80)
  expect(await movies.countMovies(id!)).toBe(60)
  expect(await playlists.listIncomplete()).toEqual([])
  await playlists.softDelete(id!, new Date())
  await first
})

test.each([
  { what: 'refuses the login', fault: 'refusedLogin', setting: {}, channels: 0 },
  { what: 'breaks off once', fault: 'brokenBody', setting: { only: 'get_live_streams', times: 1 }, channels: 80 },
] as const)('an interrupted import whose provider $what keeps its playlist', async ({ fault, setting, channels }) => {
  const { database } = runtime
  const guide = { refreshPlaylist: async () => ({ channelsImported: 1, programmesImported: 9 }) }
  const refreshes = new PlaylistRefreshes(runtime, guide)
  const id = await addPlaylist(database, account())
  provider.faults.set(fault, setting)
  await new AddPlaylistController(runtime, refreshes, guide, undefined, [10]).resume([id])
  expect(await database.channels.countChannels(id)).toBe(channels)
  expect([await playlistCount(), await database.playlists.listIncomplete()]).toEqual([1, []])
})

test.each([
  { successor: loading, shown: 'loading' },
  { successor: null, shown: 'error' },
])(
  'while a worker that died comes back, its import is still shown; then it is: $shown',
  async ({ successor, shown }) => {
    const status = () => page.read(playlistImportState)?.status
    let meanwhile: string | undefined
    const [death, back] = [Promise.withResolvers<never>(), Promise.withResolvers<void>()]
    let watches = 0
    const watch = async (emit: (packed: string) => void) => {
      const isFirst = ++watches === 1
      if (!isFirst) meanwhile = status()
      emit(packImport({ result: isFirst ? loading : successor, progress: noProgress }))
      if (isFirst) return death.promise
      back.resolve()
    }
    const page = new Container().override(catalogue, () => ({ playlistImport: { watch } }) as never)
    page.listen(playlistImportState, () => {})
    death.reject(new Error('the worker has died'))
    await back.promise
    expect([meanwhile, status()]).toEqual(['loading', shown])
  },
)

test('an import that fails says why and leaves nothing behind', async () => {
  const page = openPage()
  await submitPlaylistImport(page, { ...account(), host: 'http://127.0.0.1:1' })
  await until(() => page.read(playlistImportState)?.status === 'error')
  const failure = { error: expect.any(XtreamNetworkException) }
  expect(page.read(playlistImportState)).toMatchObject(failure)
  expect(page.read(importProgressState).channels).toMatchObject({ status: 'failed', ...failure })
  expect(await playlistCount()).toBe(0)

  // If the films fail, the channels stay.
  provider.faults.set('unavailable', { only: 'get_vod' })
  const submitted = submitPlaylistImport(page, account())
  await until(() => guides.length > 0)
  guides[0]!.finish()
  await submitted
  await until(() => page.read(playlistImportState)?.status === 'data')
  expect(statuses(page)).toBe('complete failed complete complete')
})

test('an M3U address with a login becomes that account, where the server has accounts', async () => {
  const m3uUrl = `${provider.address}/get.php?username=demo&password=demo&type=m3u_plus`
  const typed = { kind: 'm3u_url', host: null, username: null, password: null, m3uUrl } as const
  const { playlists } = runtime.database
  for (const [fault, stored] of [
    [null, { kind: 'xtream', host: provider.address, username: 'demo', password: 'demo', m3uUrl: null }],
    ['notFound', typed],
    ['webPage', typed],
  ] as const) {
    if (fault) provider.faults.set(fault, { only: 'player_api' })
    const submitted = submitPlaylistImport(openPage(), { ...account(), ...typed })
    await until(() => guides.length > 0)
    guides.pop()!.finish()
    await submitted
    provider.faults.clear()
    const [playlist] = await playlists.selectLivePlaylists()
    expect(playlist, String(fault)).toMatchObject(stored)
    expect(await runtime.database.movies.countMovies(playlist!.id)).toBe(60)
    await playlists.softDelete(playlist!.id, new Date())
  }
  // If the list is refused as well, the user reads that the login is wrong, since he can correct that.
  const page = openPage()
  await submitPlaylistImport(page, { ...account(), ...typed, m3uUrl: m3uUrl.replace('=demo&type', '=wrong&type') })
  await until(() => page.read(playlistImportState)?.status === 'error')
  expect(page.read(playlistImportState)).toMatchObject({ error: { name: 'XtreamAuthException' } })
})

test('of two imports the newer one is shown and cancelled', async () => {
  const page = openPage()
  provider.faults.set('slow', { only: 'get_series', seconds: 0.3 })
  const first = submitPlaylistImport(page, account())
  await until(() => page.read(importProgressState).series.status === 'running')
  const second = submitPlaylistImport(page, { ...account(), kind: 'm3u_url', m3uUrl: provider.playlistAddress })
  await requestImportCancel(page)
  await second
  await until(() => page.read(playlistImportState)?.status === 'error')
  await until(() => guides.length === 1)
  guides[0]!.finish()
  await first
  expect(page.read(playlistImportState)).toMatchObject({ error: expect.any(ImportCancelled) })
  expect(await playlistCount()).toBe(1)
})

test('five playlists are the most', async () => {
  const now = new Date()
  for (let i = 0; i < 5; i++) {
    const more = { userAgent: '', createdAt: now, updatedAt: now }
    await runtime.database.playlists.insertPlaylist({ name: 'TV', kind: 'm3u_url', ...more })
  }
  const page = openPage()
  await submitPlaylistImport(page, account())
  await until(() => page.read(playlistImportState)?.status === 'error')
  expect(page.read(playlistImportState)).toMatchObject({ error: expect.any(PlaylistLimitReached) })
  expect(await playlistCount()).toBe(5)
})
