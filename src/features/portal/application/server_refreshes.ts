import { AppLogger, logDebug } from '../../../core/log/logger.ts'
import { playlistFromRow, type Playlist } from '../../../database/records.ts'
import type { WorkerRuntime } from '../../../platform/worker_runtime.ts'
import { connectionFingerprint } from '../../catalogue/application/connection_fingerprint.ts'
import type { DecideForm, PlaylistRefreshes } from '../../catalogue/application/playlist_refreshes.ts'
import { PlaylistNotFound } from '../../catalogue/application/playlist_refusals.ts'
import { getPlaylist, refreshFirst } from '../../catalogue/application/playlist_manager.ts'
import { PortalPlaylistNotLoaded } from '../data/portal_errors.ts'
import type { WantedRefresh } from './server_playlists.ts'

/** How many playlists are fetched at once: so few that a weak device can do the user's own refreshes beside them. */
const mostAtOnce = 3

interface Refresh extends WantedRefresh {
  readonly result: PromiseWithResolvers<PortalPlaylistNotLoaded | null>
}

/** Fetches the content of playlists that have changed on the web, a few at a time. The selected one comes first. */
export class ServerRefreshes {
  readonly #runtime: WorkerRuntime
  readonly #refreshes: PlaylistRefreshes
  /** The newest refresh of each playlist, waiting or running. */
  readonly #newest = new Map<number, Refresh>()
  readonly #waiting = new Map<number, Refresh>()
  #running = 0

  constructor(runtime: WorkerRuntime, refreshes: PlaylistRefreshes) {
    this.#runtime = runtime
    this.#refreshes = refreshes
  }

  /**
   * Fetches a playlist's content, once for each revision. Resolves when the channels are there, or with the failure.
   */
  refresh(wanted: WantedRefresh): Promise<PortalPlaylistNotLoaded | null> {
    const { id, revision } = wanted
    const before = this.#newest.get(id)
    if (before?.revision.getTime() === revision.getTime()) return before.result.promise
    const refresh = { ...wanted, result: Promise.withResolvers<PortalPlaylistNotLoaded | null>() }
    // Whoever waits for an older refresh of this playlist gets the result of the new one.
    this.#waiting.get(id)?.result.resolve(refresh.result.promise)
    this.#newest.set(id, refresh)
    this.#waiting.set(id, refresh)
    if (this.#running < mostAtOnce)
      this.#work().catch((error: unknown) => AppLogger.error('server playlists: refreshes ended', error))
    return refresh.result.promise
  }

  async #work() {
    this.#running++
    while (this.#waiting.size > 0) {
      const selected = await this.#runtime.database.playlists.findLastUsedId().catch(() => null)
      const next = (selected !== null && this.#waiting.get(selected)) || this.#waiting.values().next().value
      if (!next) break
      this.#waiting.delete(next.id)
      await this.#run(next)
      if (this.#newest.get(next.id) === next) this.#newest.delete(next.id)
    }
    this.#running--
  }

  /**
   * Fetches the content, and notes its revision only once films, series and guide are in too. After an interruption the
   * portal's next list then brings the revision again.
   */
  async #run(refresh: Refresh) {
    const { id, name, result } = refresh
    try {
      let playlist = await getPlaylist(this.#runtime.database, id)
      const load = (form: Playlist, decideForm?: DecideForm) =>
        this.#refreshes.refresh((playlist = form), true, undefined, decideForm)
      await (playlist.lastRefreshedAt === null ? refreshFirst(this.#runtime, id, load) : load(playlist))
      result.resolve(null)
      await this.#refreshes.untilIdle(id)
      await this.#stamp(refresh, connectionFingerprint(playlist))
    } catch (error) {
      // If the playlist was deleted meanwhile, nothing has failed.
      if (error instanceof PlaylistNotFound) return result.resolve(null)
      AppLogger.warn(`server playlist ${id}: refresh failed: ${String(error)}`)
      result.resolve(new PortalPlaylistNotLoaded(name, error))
    }
  }

  async #stamp(refresh: Refresh, fingerprint: string) {
    const { id, revision } = refresh
    const isStamped = await this.#runtime.database.transaction((db) => {
      const row = db.playlists.findPlaylistRow(id)
      const isCurrent = row && connectionFingerprint(playlistFromRow(row)) === fingerprint
      if (!isCurrent || this.#newest.get(id) !== refresh) return false
      db.playlists.updatePlaylist(id, { remoteUpdatedAt: revision })
      return true
    })
    if (!isStamped) logDebug(`server playlist ${id}: revision not stamped (superseded, or changed while it ran)`)
  }
}
