import { AppLogger } from '../log/logger.ts'
import { NewestRun } from '../state/newest_run.ts'
import { untilAborted } from '../state/until_aborted.ts'
import type { HttpFailure } from './http.ts'

export type NetworkHealth = 'online' | 'degraded' | 'offline'
export type NetworkFailureKind = 'connectTimeout' | 'tlsFailure' | 'socketError' | 'httpStatus' | 'dnsFailure'

/** The part of the network monitor that is told how requests to single hosts ended. */
export type HostReporter = Pick<NetworkHealthService, 'reportHostSuccess' | 'reportHostFailure'>

export function failureKindOf({ kind }: HttpFailure): NetworkFailureKind {
  switch (kind) {
    case 'connectTimeout':
    case 'sendTimeout':
    case 'receiveTimeout':
      return 'connectTimeout'
    case 'badCertificate':
    case 'tlsError':
      return 'tlsFailure'
    case 'connectionError':
    case 'unknown':
      return 'socketError'
    case 'cancelled':
      return 'httpStatus'
  }
}

const oneHostCountsEveryMs = 5 * 60_000
const firstProbeMs = 20_000
const longestProbePauseMs = 5 * 60_000

/**
 * Tells from the program's requests whether the network works: the third failure in a row means offline, any success
 * online. While offline, it probes the network itself, less and less often. The whole program shares one monitor.
 */
export class NetworkHealthMonitor implements NetworkHealthService {
  readonly #probe: () => Promise<boolean>
  readonly #listeners = new Set<(health: NetworkHealth) => void>()
  readonly #hostsCountedAt = new Map<string, number>()
  #health: NetworkHealth = 'online'
  #failures = 0
  readonly #recovery = new NewestRun()
  #probing: Promise<boolean> | null = null
  #probePauseMs = firstProbeMs
  #suspensions = 0

  constructor(probe: () => Promise<boolean>) {
    this.#probe = probe
  }

  async reportFailure(kind: NetworkFailureKind) {
    if (kind === 'httpStatus') return
    this.#failures++
    if (this.#failures >= 3) this.#set('offline')
    else if (this.#failures === 2) this.#set('degraded')
  }

  async reportHostFailure(host: string, kind: NetworkFailureKind) {
    const now = performance.now()
    if (now - (this.#hostsCountedAt.get(host) ?? -Infinity) < oneHostCountsEveryMs) return
    this.#hostsCountedAt.set(host, now)
    await this.reportFailure(kind)
  }

  async reportSuccess() {
    this.#succeed()
  }

  async reportHostSuccess(host: string) {
    this.#hostsCountedAt.delete(host)
    await this.reportSuccess()
  }

  async listen(changed: (health: NetworkHealth) => void, signal: AbortSignal) {
    changed(this.#health)
    this.#listeners.add(changed)
    await untilAborted(signal)
    this.#listeners.delete(changed)
  }

  /** Callers that ask at the same time share one probe. */
  probeOnce(): Promise<boolean> {
    this.#probing ??= this.#probe().finally(() => (this.#probing = null))
    return this.#probing
  }

  async suspendProbes(signal: AbortSignal) {
    this.#suspensions++
    this.#recovery.cancel()
    await untilAborted(signal)
    this.#suspensions--
    this.#recoverAfter(0)
  }

  #succeed() {
    this.#failures = 0
    this.#set('online')
  }

  #set(health: NetworkHealth) {
    if (health === this.#health) return
    this.#health = health
    AppLogger.info(`network health → ${health}`)
    this.#recovery.cancel()
    this.#probePauseMs = firstProbeMs
    this.#recoverAfter(firstProbeMs)
    for (const listener of this.#listeners) listener(health)
  }

  #recoverAfter(ms: number) {
    if (this.#health !== 'offline' || this.#suspensions > 0) return
    const isNewest = this.#recovery.start()
    setTimeout(() => {
      if (!isNewest()) return
      this.probeOnce().then(
        (answered) => isNewest() && (answered ? this.#succeed() : this.#probeLater()),
        () => isNewest() && this.#probeLater(),
      )
    }, ms)
  }

  #probeLater() {
    this.#probePauseMs = Math.min(this.#probePauseMs * 2, longestProbePauseMs)
    this.#recoverAfter(this.#probePauseMs)
  }
}

/** Tells whether the network works, from all requests of the page and the workers together. */
export interface NetworkHealthService {
  /** Tells the present state and each new one until the signal aborts. */
  listen(changed: (health: NetworkHealth) => void, signal: AbortSignal): Promise<void>
  reportSuccess(): Promise<void>
  reportFailure(kind: NetworkFailureKind): Promise<void>
  reportHostSuccess(host: string): Promise<void>
  /** A host's failures count once in five minutes: one dead provider doesn't make a dead network. */
  reportHostFailure(host: string, kind: NetworkFailureKind): Promise<void>
  /** Probes the network now: true if it answers. */
  probeOnce(): Promise<boolean>
  /**
   * Stops the probes while nobody looks at the program, until the signal aborts or the caller is gone. Afterwards, an
   * offline network is probed at once.
   */
  suspendProbes(signal: AbortSignal): Promise<void>
}
