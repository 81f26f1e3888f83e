import { AppLogger, logDebug } from '../../../core/log/logger.ts'
import type { EpgRefreshInterval } from '../../../core/settings/app_settings.ts'
import { playlistFromRow, type EpgSource, type Playlist } from '../../../database/records.ts'
import type { WorkerRuntime } from '../../../platform/worker_runtime.ts'
import { EpgException, NoGuideSource } from '../data/epg_exceptions.ts'
import type { EpgRefreshService } from './epg_refresh_service.ts'
import { hasEpgFailed, isEpgRetryEarly } from './epg_retries.ts'
import { epgRefreshPeriodsMs } from './epg_schedule.ts'

/** Refreshes the guides that are too old, one after another. */
export class EpgFreshnessSweeper {
  readonly #runtime: WorkerRuntime
  readonly #service: Pick<EpgRefreshService, 'refreshPlaylist'>
  #running: Promise<void> | null = null

  constructor(runtime: WorkerRuntime, service: Pick<EpgRefreshService, 'refreshPlaylist'>) {
    this.#runtime = runtime
    this.#service = service
  }

  /**
   * Refreshes the guides that are older than the interval; with `force`, also those older than six hours. Never throws.
   * A call while another one is running gets the same promise.
   */
  runForInterval(interval: EpgRefreshInterval, { force = false } = {}): Promise<void> {
    const maxAgeMs = epgRefreshPeriodsMs[interval]
    if (maxAgeMs === null) return Promise.resolve()
    this.#running ??= this.#sweep(maxAgeMs, force).finally(() => (this.#running = null))
    return this.#running
  }

  async #sweep(maxAgeMs: number, force: boolean) {
    const { database, settings } = this.#runtime
    let playlists: Playlist[]
    try {
      // Playlists from the web that still wait for their channels are left out: their guide comes with the channels.
      playlists = (await database.playlists.selectLivePlaylists())
        .map(playlistFromRow)
        .filter(({ remoteSource, lastRefreshedAt }) => remoteSource === null || lastRefreshedAt !== null)
    } catch (error) {
      AppLogger.warn(`EPG freshness sweep: failed to list playlists — ${String(error)}`)
      return
    }
    if (playlists.length === 0) return
    const now = Date.now()
    let refreshed = 0
    let fresh = 0
    // The playlist in use comes first, since a slow provider keeps the others waiting.
    playlists.sort((one, other) => Number(other.lastUsedAt) - Number(one.lastUsedAt))
    for (const playlist of playlists) {
      // A guide whose last refresh failed is always due: the television may have started before its network.
      const isDue =
        playlist.isEpgOutdated ||
        isEpgRefreshDue(playlist, now, maxAgeMs, force) ||
        hasEpgFailed(settings, playlist.id) ||
        (await database.epgSources.selectSources(playlist.id)).some(isNew)
      if (!isDue) fresh++
      else if (isEpgRetryEarly(settings, playlist.id, now, maxAgeMs))
        logDebug(`EPG freshness sweep: playlist ${playlist.id} has failed and waits`)
      else if (await this.#refresh(playlist.id)) refreshed++
    }
    logDebug(`EPG freshness sweep complete: ${refreshed} refreshed, ${fresh} fresh, ${playlists.length} total`)
  }

  async #refresh(id: number): Promise<boolean> {
    const sweep = `EPG freshness sweep: playlist ${id}`
    try {
      const report = await this.#service.refreshPlaylist(id, undefined, { isUnasked: true })
      const { programmesImported, channelsImported } = report
      logDebug(`${sweep} refreshed — ${programmesImported} programmes across ${channelsImported} channels`)
      return true
    } catch (error) {
      if (error instanceof NoGuideSource) logDebug(`${sweep} has no source`)
      else if (error instanceof EpgException) AppLogger.warn(`${sweep} skipped — ${error.message}`)
      else AppLogger.warn(`${sweep} failed — ${String(error)}`, error)
      return false
    }
  }
}

/** Whether a source was never fetched, as when the program was closed right after the user had added it. */
const isNew = ({ isEnabled, lastRefreshedAt }: EpgSource) => isEnabled && lastRefreshedAt === null

const forcedLimitMs = 6 * 3_600_000

export function isEpgRefreshDue(
  { epgLastRefreshedAt, epgRefreshInterval }: Pick<Playlist, 'epgLastRefreshedAt' | 'epgRefreshInterval'>,
  now: number,
  maxAgeMs: number,
  force: boolean,
): boolean {
  if (!epgLastRefreshedAt) return true
  const limitMs = Math.min(epgRefreshInterval, maxAgeMs, force ? forcedLimitMs : Infinity)
  // A last refresh in the far future means that the clock was set back, so the guide is due.
  return Math.abs(now - epgLastRefreshedAt.getTime()) > limitMs
}
