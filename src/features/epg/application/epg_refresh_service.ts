import { AppLogger, logDebug } from '../../../core/log/logger.ts'
import { untilAborted } from '../../../core/state/until_aborted.ts'
import type { WorkerRuntime } from '../../../platform/worker_runtime.ts'
import { ClaimLost, RefreshClaim } from '../data/refresh_claim.ts'
import { forgetEpgFailures, noteEpgFailure } from './epg_retries.ts'
import { EpgException } from '../data/epg_exceptions.ts'
import {
  GuideImport,
  type EpgRefreshReport,
  type FetchedSource,
  type GuideProgress,
  type ReadGuide,
} from './guide_import.ts'

/** A running refresh. `fetching` is the added source that is being fetched, or null for the playlist's own guide. */
export interface GuideRefresh {
  playlistId: number
  fetching: FetchedSource | null
}

/** All guide refreshes go through this service. Each worker that refreshes guides has one. */
export class EpgRefreshService {
  readonly #runtime: WorkerRuntime
  readonly #readGuide: ReadGuide
  readonly #running = new Map<number, Promise<EpgRefreshReport>>()
  readonly #imports = new Map<number, GuideImport>()
  readonly #watchers = new Set<() => void>()

  constructor(runtime: WorkerRuntime, readGuide: ReadGuide) {
    this.#runtime = runtime
    this.#readGuide = readGuide
  }

  /**
   * Refreshes a playlist's guide. If a refresh of it is already running, waits for that one, and `onProgress` isn't
   * called. Throws an `EpgException` when no guide can be had. `isUnasked` means that the user didn't ask for the
   * refresh: it then works slowly, since a picture may be playing.
   */
  refreshPlaylist(
    playlistId: number,
    onProgress: GuideProgress = () => {},
    { isUnasked = false } = {},
  ): Promise<EpgRefreshReport> {
    const running = this.#running.get(playlistId)
    if (running) {
      logDebug(`EPG refresh for playlist ${playlistId} already in flight — joining`)
      return running
    }
    const started = this.#refresh(playlistId, onProgress, isUnasked).finally(() => {
      this.#running.delete(playlistId)
      this.#imports.delete(playlistId)
      this.#tellWatchers()
    })
    this.#running.set(playlistId, started)
    this.#tellWatchers()
    return started
  }

  /** Tells which guides are being refreshed, now and after each step, until the signal aborts. */
  async watchRefreshing(emit: (refreshes: GuideRefresh[]) => void, signal: AbortSignal) {
    const tell = () =>
      emit(
        [...this.#running.keys()].map((playlistId) => ({
          playlistId,
          fetching: this.#imports.get(playlistId)?.fetching ?? null,
        })),
      )
    this.#watchers.add(tell)
    tell()
    await untilAborted(signal)
    this.#watchers.delete(tell)
  }

  #tellWatchers() {
    for (const tell of this.#watchers) tell()
  }

  async #refresh(playlistId: number, onProgress: GuideProgress, isUnasked: boolean): Promise<EpgRefreshReport> {
    const { database, settings } = this.#runtime
    const claim = await RefreshClaim.take(database, playlistId)
    if (!claim) {
      logDebug(`EPG refresh for playlist ${playlistId} skipped — another import runs (likely in the background worker)`)
      return skippedReport
    }
    const startedAt = Date.now()
    let stamp = {}
    try {
      const progress: GuideProgress = (...step) => {
        onProgress(...step)
        this.#tellWatchers()
      }
      let guide: GuideImport
      let result: PromiseSettledResult<EpgRefreshReport>
      do {
        guide = new GuideImport(this.#runtime, this.#readGuide, playlistId, claim, progress, isUnasked)
        this.#imports.set(playlistId, guide)
        ;[result] = await Promise.allSettled([guide.run()])
        if (result.status === 'rejected' && !(result.reason instanceof EpgException)) throw result.reason
        // Refreshes again if channels or sources were added meanwhile: whoever added them waits for their programmes.
      } while (await guide.isOutdated())
      if (result.status === 'rejected') throw result.reason
      const report = result.value
      const now = new Date()
      stamp = { epgLastRefreshedAt: now, updatedAt: now }
      await forgetEpgFailures(settings, playlistId)
      return report
    } catch (error) {
      if (!(error instanceof ClaimLost)) {
        await noteEpgFailure(settings, playlistId, startedAt)
        throw error
      }
      AppLogger.warn(
        `EPG refresh for playlist ${playlistId} stopped — another import has taken over, or the user has cancelled it`,
      )
      return skippedReport
    } finally {
      await claim.release(stamp)
    }
  }
}

const skippedReport: EpgRefreshReport = {
  channelsImported: 0,
  programmesImported: 0,
  durationMs: 0,
  errors: [],
  skipped: true,
}
