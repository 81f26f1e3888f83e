/*
 * Wires playback code to parts that a test can steer and inspect. Both engine factories put their
 * engines into one shared list, and the network and casting fakes record what they are told and
 * keep the listeners they are given, so that a test can call them. The playlist, channels and film
 * are written to the database and read back for the sources; the programme and the recording are
 * made up in place. The caller must dispose the result at the end.
 */
import { appDatabase, catalogue, platform } from '../../../platform/services.ts'
import { errorLog } from '../../../core/errors/error_log.ts'
import { bufferSizeSetting, hardwareDecodeSetting } from '../../../core/settings/app_settings.ts'
import type { NetworkHealth } from '../../../core/network/network_health.ts'
import { fixtureSettings } from '../../../core/settings/fixture_settings.ts'
import { setSteadyClock } from '../../../core/steady_clock.ts'
import { settingsStore } from '../../../core/settings/setting.ts'
import { Container, type Ref } from '../../../core/state/container.ts'
import { insertChannels, insertMovies } from '../../../database/fixture_rows.ts'
import { playlistFromRow, type EpgProgram } from '../../../database/records.ts'
import type { NewChannel, RecordingRow } from '../../../database/schema.ts'
import { fixtureRuntime } from '../../../platform/node/fixture_runtime.ts'
import type { CastMedia, CastSession } from '../../../platform/contracts.ts'
import type { PlaylistRefreshes } from '../../catalogue/application/playlist_refreshes.ts'
import { PlaylistManager } from '../../catalogue/application/playlist_manager.ts'
import { mainEngineFactory, previewEngineFactory, type EngineFactory } from './engines.ts'
import { FakeEngine } from './fake_engine.ts'
import type { PlaybackSource } from './playback_source.ts'

export const fixtureCastSession: CastSession = {
  device: { id: '1', name: 'Living room', model: null },
  content: null,
  isLeft: false,
  isEnding: false,
  isLost: false,
  media: null,
}

/** For tests: a container with a real database of a few things to play, and fake engines to play them on. */
export async function fixturePlayer() {
  const runtime = await fixtureRuntime()
  // Makes the steady clock follow `Date.now()`, which fake timers move.
  setSteadyClock(() => Date.now())
  const db = runtime.database
  const settings = await fixtureSettings()
  const engines: FakeEngine[] = []
  let mostOpen = 0
  // Overrides the main and the preview factory alike, so `engines` and `mostOpen` cover the player
  // and the previews together.
  const factory = (ref: Ref<EngineFactory>): EngineFactory => ({
    bufferSeconds: ref.watch(bufferSizeSetting),
    hardwareDecoding: ref.watch(hardwareDecodeSetting),
    async build() {
      const engine = new FakeEngine()
      engines.push(engine)
      engine.onOpen = () => {
        // An engine counts from its first `open` until it is disposed, even if that opening was
        // refused, since `FakeEngine` notes the address before it calls `onOpen`. If a second
        // engine opens before the first is disposed, the count is 2; if it opens afterwards, 1.
        const open = engines.filter(({ isDisposed, opened }) => !isDisposed && opened.length > 0)
        mostOpen = Math.max(mostOpen, open.length)
      }
      return engine
    },
  })
  // `answers` is the result of the next probe, and null makes the probe hang for good. `told`
  // collects the reports about hosts in order. `setHealth` does nothing until `listen` has
  // replaced it with the player's listener.
  const network = {
    answers: true as boolean | null,
    told: [] as string[],
    setHealth: (() => {}) as (health: NetworkHealth) => void,
  }
  const casting = {
    tell: (() => {}) as (session: CastSession | null) => void,
    loads: [] as CastMedia[],
    // Keeps the listener as `casting.tell`, through which a test starts or ends a session, and
    // first reports that there is none. A later watcher replaces the earlier one.
    async watch(changed: (session: CastSession | null) => void) {
      casting.tell = changed
      changed(null)
    },
    // `push` returns the new length, which is at least 1, so every load is recorded and succeeds.
    load: async (media: CastMedia) => casting.loads.push(media) > 0,
  }
  const services = {
    networkHealth: {
      probeOnce: () => (network.answers === null ? new Promise(() => {}) : Promise.resolve(network.answers)),
      listen: async (changed: typeof network.setHealth) => void (network.setHealth = changed),
      reportHostSuccess: async (host: string) => void network.told.push(`${host} works`),
      reportHostFailure: async (host: string, kind: string) => void network.told.push(`${host}: ${kind}`),
    },
    casting,
  }
  // The casts to `never` let partial objects pass as whole services. Code under test that reaches
  // for another member of `platform` or `catalogue` finds it undefined.
  const c = new Container()
    .override(platform, () => services as never)
    .override(appDatabase, () => db)
    .override(settingsStore, () => settings)
    .override(catalogue, () => ({ playlists: new PlaylistManager(runtime, {} as PlaylistRefreshes) }) as never)
    .override(mainEngineFactory, factory)
    .override(previewEngineFactory, factory)

  const now = new Date()
  const playlistId = await db.playlists.insertPlaylist({
    name: 'TV',
    kind: 'm3u_url',
    userAgent: 'Kodi',
    createdAt: now,
    updatedAt: now,
  })
  // `more` comes last, so it can replace the defaults as well as add fields.
  const channel = (name: string, more: Partial<NewChannel> = {}) => ({
    playlistId,
    name,
    providerStreamId: name,
    streamUrl: `http://tv.test/${name}.ts`,
    ...more,
  })
  await db.transaction(({ connection }) => {
    // The order matters: the lookups below expect `news` to have id 1 and `sport` id 2.
    insertChannels(connection, [
      channel('news', { catchupSource: 'http://tv.test/archive/{utc}' }),
      channel('sport', { customHeaders: { Referer: 'http://sport.test' } }),
    ])
    const film = { playlistId, title: 'Film [HD]', providerStreamId: '77', streamUrl: 'http://tv.test/film.mkv' }
    insertMovies(connection, [film])
  })
  const playlist = playlistFromRow((await db.playlists.findPlaylistRow(playlistId))!)
  const [news, sport] = await Promise.all([db.channels.findById(1), db.channels.findById(2)])
  const movie = await db.movies.findMovieById(1)
  // `as const satisfies` checks the sources but keeps the exact `kind` of each, so tests can use
  // `sources.news` as a live source without narrowing it.
  const sources = {
    news: { kind: 'live', playlist, channel: news! },
    sport: { kind: 'live', playlist, channel: sport! },
    film: { kind: 'movie', playlist, movie: movie! },
    pastNews: {
      kind: 'catchup',
      playlist,
      channel: news!,
      programme: { id: 9, title: 'At noon', start: new Date(0), stop: new Date(3_600_000) } as EpgProgram,
    },
    recording: { kind: 'recording', recording: { id: 3 } as RecordingRow, filePath: '/recordings/3.ts' },
  } as const satisfies Record<string, PlaybackSource>

  return {
    c,
    db,
    sources,
    network,
    casting,
    engines,
    /** The largest number of streams that were open at the same time. */
    get mostOpen() {
      // A getter, because a plain property would keep the value from the time of the return, which
      // is 0. Destructuring it freezes the value in the same way.
      return mostOpen
    },
    get engine() {
      // The engine built last. Before the first `build` this is undefined, in spite of the type.
      return engines.at(-1)!
    },
    /** The entries of the error log, the oldest first. */
    get troubles() {
      return c
        .read(errorLog)
        .map(({ reasonKey, message }) => reasonKey ?? message)
        .toReversed()
    },
    settings,
    async [Symbol.asyncDispose]() {
      // The container goes first, so that nothing in it still uses the database when the runtime
      // closes.
      c.dispose()
      await runtime[Symbol.asyncDispose]()
    },
  }
}
