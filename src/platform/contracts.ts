/**
 * The platform port: what the program asks of the machine that it runs on, one typed contract a service. The host
 * implements them on Node; the page and the workers reach the same calls over a wire (see calls/peer.ts). Moving the
 * program to another machine means writing these again, and nothing else.
 */
import type { NetworkFailureKind, NetworkHealth } from '../core/network/network_health.ts'
import type { ResolvedStreamAddress } from '../core/network/stream_host.ts'

export type PreferenceValue = string | boolean | number

export interface PreferenceChange {
  key: string
  /** None when the key was removed. */
  value?: PreferenceValue
}

/** Typed values by key, kept across runs. Writing tells whether the value was stored. */
export interface PreferencesService {
  readAll(): Promise<Record<string, PreferenceValue>>
  write(key: string, value: PreferenceValue): Promise<boolean>
  remove(key: string): Promise<boolean>
  /** Tells every stored change, by whoever made it, until the signal aborts. */
  listen(changed: (change: PreferenceChange) => void, signal: AbortSignal): Promise<void>
}

export interface DeviceService {
  /** None when the platform can't tell. */
  isTelevision(): Promise<boolean | null>
  packageInfo(): Promise<{ version: string; buildNumber: string }>
}

/** Files of the program's own folder; other paths are refused. */
export interface FilesService {
  /** None when there is no such file. */
  readText(path: string): Promise<string | null>
}

/** The page's log lines go to where the program was started. They are masked already. */
export interface LogService {
  print(lines: readonly string[]): Promise<void>
}

/** Writers wait in one queue, or a long import would make a short write fail after SQLite's own patience. */
export interface WritePlaceService {
  /** Calls `ready` once the place is free, and keeps it until the signal aborts or the caller is gone. */
  hold(ready: () => void, signal: AbortSignal): Promise<void>
}

/** Which tables were written, from everyone to everyone who keeps lists of them. */
export interface TableChangesService {
  tell(tables: readonly string[]): Promise<void>
  listen(changed: (tables: readonly string[]) => void, signal: AbortSignal): Promise<void>
}

/** Whether the network works, as all requests of page and workers tell together. */
export interface NetworkHealthService {
  current(): Promise<NetworkHealth>
  /** Tells the present state and each new one until the signal aborts. */
  listen(changed: (health: NetworkHealth) => void, signal: AbortSignal): Promise<void>
  reportSuccess(): Promise<void>
  reportFailure(kind: NetworkFailureKind): Promise<void>
  reportHostSuccess(host: string): Promise<void>
  /** Counts once in five minutes for a host: one dead provider is no dead network. */
  reportHostFailure(host: string, kind: NetworkFailureKind): Promise<void>
  /** Asks the network now; true when it answers. */
  probeOnce(): Promise<boolean>
  /** While nobody looks, until the signal aborts or the caller is gone. Then an offline network is asked at once. */
  suspendProbes(signal: AbortSignal): Promise<void>
}

/** Finds hosts that the system's own look-up is kept from finding. */
export interface HostLookupService {
  /** IPv4 addresses over HTTPS; empty when none is known. */
  resolve(host: string): Promise<string[]>
  /** What to open in place of a stream's address whose host the system can't find; else the address itself. */
  resolveStreamHost(address: string, headers: Readonly<Record<string, string>>): Promise<ResolvedStreamAddress>
}

/** The cache behind the addresses of `cachedImageAddress`. */
export interface ImagesService {
  /** Fetches the logo into the cache unless it is there. Fails with `ImageRefused` or `HttpFailure`. */
  prefetchLogo(address: string, signal: AbortSignal): Promise<void>
  clearImageCache(): Promise<void>
}

export interface Platform {
  preferences: PreferencesService
  device: DeviceService
  files: FilesService
  log: LogService
  writePlace: WritePlaceService
  tableChanges: TableChangesService
  networkHealth: NetworkHealthService
  hostLookup: HostLookupService
  images: ImagesService
}
