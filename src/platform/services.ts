import type { NetworkHealth } from '../core/network/network_health.ts'
import type { Async } from '../core/state/async.ts'
import { provider, state, type Ref } from '../core/state/container.ts'
import { fromPromise, fromStream } from '../core/state/sources.ts'
import type { AppDatabase, DatabaseMethod } from './app_database.ts'
import type { RemoteServices } from './calls/peer.ts'
import type { CatalogueServices, PackageInfo, Platform, RecordingServices } from './contracts.ts'

const notConnected = (name: string) => () => {
  throw new Error(`${name} is used before the start-up has connected it`)
}

/** The services of the machine that the program runs on. */
export const platform = provider<RemoteServices<Platform>>('platform', notConnected('platform'))

export const appDatabase = provider<AppDatabase>('appDatabase', notConnected('appDatabase'))

/**
 * Gives a `provider` the result of a query, and keeps it up to date. While nobody uses the value, it stays as it is
 * and costs no query. Example: `fromDatabase(ref, (db) => db.channels.countChannels, [id])`.
 */
export function fromDatabase<A extends unknown[], R, T = R>(
  ref: Ref<Async<T>>,
  method: (db: AppDatabase) => DatabaseMethod<A, R>,
  args: A,
  change: (result: R) => T = (result) => result as unknown as T,
): Async<T> {
  const { watch } = method(ref.watch(appDatabase))
  return fromStream(ref, (emit, fail) => watch(args, (result) => emit(change(result)), fail, ref.used))
}

/** Runs a slow query once, in the thread of the watched lists, so that other reads needn't wait for it. */
export function readBeside<A extends unknown[], R>({ watch }: DatabaseMethod<A, R>, args: A): Promise<R> {
  return new Promise((resolve, reject) => {
    const stop = watch(
      args,
      (result) => end(() => resolve(result)),
      (error) => end(() => reject(error as Error)),
    )
    const end = (answer: () => void) => {
      stop()
      answer()
    }
  })
}

export const catalogue = provider<RemoteServices<CatalogueServices>>('catalogue', notConnected('catalogue'))

export const catalogueService = <Name extends keyof CatalogueServices>(name: Name) =>
  provider(`catalogue.${name}`, (ref) => ref.watch(catalogue)[name])

export const recorder = provider<RemoteServices<RecordingServices>>('recorder', notConnected('recorder'))

export const recordingService = <Name extends keyof RecordingServices>(name: Name) =>
  provider(`recorder.${name}`, (ref) => ref.watch(recorder)[name])

/** Whether the picture is shown in a small window over other programs. Set by whoever plays it. */
export const inPipMode = state('inPipMode', false)

export const packageInfo = provider('packageInfo', (ref: Ref<Async<PackageInfo>>) =>
  fromPromise(ref, () => ref.read(platform).device.packageInfo()),
)

export const networkHealth = provider('networkHealth', (ref: Ref<NetworkHealth>): NetworkHealth => {
  const stopping = new AbortController()
  ref.onDispose(() => stopping.abort())
  ref
    .watch(platform)
    .networkHealth.listen((health) => ref.set(health), stopping.signal)
    .catch(() => {}) // fails without the host
  return 'online'
})
