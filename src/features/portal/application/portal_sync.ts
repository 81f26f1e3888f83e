import { AppLogger, logDebug } from '../../../core/log/logger.ts'
import type { RetryOptions } from '../../../core/network/interceptors.ts'
import { untilAborted } from '../../../core/state/until_aborted.ts'
import { playlistFromRow } from '../../../database/records.ts'
import type { WorkerRuntime } from '../../../platform/worker_runtime.ts'
import { connectionFingerprint } from '../../catalogue/application/connection_fingerprint.ts'
import type { PlaylistRefreshes } from '../../catalogue/application/playlist_refreshes.ts'
import { getPlaylist, preferAccount } from '../../catalogue/application/playlist_repository.ts'
import { creationMarks, markForPortal, type PortalSender } from '../../catalogue/application/portal_marks.ts'
import { PortalApi } from '../data/portal_api.ts'
import { PortalPlaylistNotLoaded } from '../data/portal_errors.ts'
import { PlaylistOutbox, type OutboxRun, type PlaylistOutboxEntry } from './playlist_outbox.ts'
import { applyServerPlaylists, type WantedRefresh } from './server_playlists.ts'

export type UpdateCheckState = 'idle' | 'checking' | 'loadingPlaylists'

/** What became of a playlist that the user wanted to have on the portal, too. */
export type SavedToPortal = 'saved' | 'noRoom' | 'refused' | 'later'

/**
 * Keeps the playlists of this device and those that the user has on the web portal the same, whichever side changes. Lives in
 * the `catalogue` worker. Sending and taking over never overlap: a list fetched before a change was sent would undo it.
 */
export class PortalSync implements PortalSender {
  readonly isOn: boolean
  readonly #runtime: WorkerRuntime
  readonly #refreshes: PlaylistRefreshes
  readonly #api: PortalApi
  readonly #outbox: PlaylistOutbox
  /** The newest revision of each playlist whose content was asked for. */
  readonly #revisions = new Map<number, Date>()
  #lastTurn: Promise<unknown> = Promise.resolve()
  #nextRun: Promise<OutboxRun> | null = null
  #check: Promise<void> | null = null
  #checkState: UpdateCheckState = 'idle'
  readonly #checkWatchers = new Set<(state: UpdateCheckState) => void>()
  readonly #sentWatchers = new Set<(entries: readonly PlaylistOutboxEntry[]) => void>()
  #heldBack: ReturnType<typeof setTimeout> | undefined

  constructor(
    runtime: WorkerRuntime,
    refreshes: PlaylistRefreshes,
    address: string | null,
    options?: Pick<RetryOptions, 'wait'>,
  ) {
    this.isOn = address !== null
    this.#runtime = runtime
    this.#refreshes = refreshes
    this.#api = new PortalApi(runtime, address ?? '', options)
    this.#outbox = new PlaylistOutbox(runtime, this.#api)
  }

  changed() {
    if (!this.isOn) return
    this.#sendChanges().catch((error: unknown) =>
      AppLogger.warn(`playlist outbox: a run failed (${(error as Error).name})`),
    )
  }

  async #sendChanges() {
    const { entries } = await this.requestRun()
    // What the portal holds on to comes back with its list.
    if (entries.some(({ outcome }) => outcome === 'refusedLocked')) await this.pullServerPlaylists()
  }

  /** Sends what waits. Whoever asks before the run has begun shares it. */
  requestRun(): Promise<OutboxRun> {
    this.#nextRun ??= this.#inTurn(() => {
      this.#nextRun = null
      return this.#push()
    })
    return this.#nextRun
  }

  /** Sends what waits, then makes this device's list agree with the portal's. Fails when the portal can't be asked. */
  async pullServerPlaylists() {
    if (this.isOn) await this.#pull()
  }

  /** Pulls for a user who waits for it: ends when the content is there, too, and fails with what went wrong first. */
  async checkNow(onState: (state: UpdateCheckState) => void) {
    this.#check ??= this.#checkOnce()
    this.#checkWatchers.add(onState)
    onState(this.#checkState)
    try {
      await this.#check
    } finally {
      this.#checkWatchers.delete(onState)
    }
  }

  /** A page that was loaded anew may join. */
  isChecking(): boolean {
    return this.#check !== null
  }

  async #checkOnce() {
    const show = (state: UpdateCheckState) => {
      this.#checkState = state
      for (const onState of this.#checkWatchers) onState(state)
    }
    try {
      show('checking')
      const { sent, refreshes } = await this.#pull()
      if (sent.failure !== undefined) throw sent.failure
      show('loadingPlaylists')
      const failure = (await Promise.all(refreshes)).find((one) => one !== null)
      if (failure) throw failure
    } catch (error) {
      AppLogger.warn('check for updates failed', error)
      throw error
    } finally {
      this.#check = null
      show('idle')
    }
  }

  async #pull() {
    const { sent, wanted } = await this.#inTurn(async () => {
      const run = await this.#push()
      const entries = await this.#api.list()
      return { sent: run, wanted: await this.#runtime.database.transaction((db) => applyServerPlaylists(db, entries)) }
    })
    const refreshes = wanted.map((one) =>
      this.#refresh(one).then(
        () => null,
        (error: unknown) => {
          // Its revision isn't stamped, so the next list brings it again.
          AppLogger.warn(`server playlist ${one.id}: refresh failed: ${String(error)}`)
          return new PortalPlaylistNotLoaded(one.name, error)
        },
      ),
    )
    return { sent, refreshes }
  }

  /** None for a playlist that is on its way there already, or has gone. */
  async savePlaylist(id: number): Promise<SavedToPortal | null> {
    const { database } = this.#runtime
    if (!this.isOn || !(await markForPortal(database, id))) return null
    const run = await this.requestRun().catch((error: unknown) => {
      AppLogger.warn(`playlist outbox: a run failed (${(error as Error).name})`)
    })
    const outcome = run?.entries.find(({ playlistId }) => playlistId === id)?.outcome
    if (outcome === 'serverFull') return 'noRoom'
    if (outcome === 'createRefused') return 'refused'
    const row = await database.playlists.selectPlaylistById(id)
    if (!row || row.deletedAt) return null
    return row.remoteId !== null ? 'saved' : row.pendingOp === 'create' ? 'later' : null
  }

  /** Tells what becomes of each playlist that is sent from now on. */
  async watchSent(emit: (entries: readonly PlaylistOutboxEntry[]) => void, signal: AbortSignal) {
    this.#sentWatchers.add(emit)
    await untilAborted(signal)
    this.#sentWatchers.delete(emit)
  }

  /** Nothing is sent meanwhile: a new key may be used only once it is stored. */
  rotateKey(): Promise<void> {
    return this.#inTurn(() => this.#api.rotateKey())
  }

  /** The user has agreed: all playlists of this device go to the portal, the one used last first. */
  async queueLocalPlaylistsForWeb(): Promise<number> {
    const count = await this.#runtime.database.transaction((db) => {
      const now = Date.now()
      const local = [...db.playlists.selectLivePlaylists()]
        .filter((row) => creationMarks(row, new Date(now)))
        .toSorted((a, b) => (b.lastUsedAt?.getTime() ?? 0) - (a.lastUsedAt?.getTime() ?? 0))
      for (const [i, row] of local.entries()) {
        const since = new Date(now - (local.length - 1 - i) * 1000)
        db.playlists.updatePlaylist(row.id, creationMarks(row, since)!)
      }
      return local.length
    })
    if (count > 0) this.changed()
    return count
  }

  async #push(): Promise<OutboxRun> {
    await this.#api.registerDevice()
    const run = await this.#outbox.run()
    for (const emit of this.#sentWatchers) emit(run.entries)
    if (run.nextMs !== null) {
      clearTimeout(this.#heldBack)
      this.#heldBack = setTimeout(() => this.changed(), run.nextMs + 100)
    }
    return run
  }

  #inTurn<T>(work: () => Promise<T>): Promise<T> {
    const turn = this.#lastTurn.then(work)
    this.#lastTurn = turn.catch(() => {}) // whoever asked hears of it
    return turn
  }

  async #refresh({ id, revision }: WantedRefresh) {
    const { database } = this.#runtime
    this.#revisions.set(id, revision)
    const known = await getPlaylist(database, id)
    const playlist = known.lastRefreshedAt === null ? await preferAccount(this.#runtime, id) : known
    await this.#refreshes.refresh(playlist, true)
    const isStamped = await database.transaction((db) => {
      const row = db.playlists.findPlaylistRow(id)
      const isCurrent = row && connectionFingerprint(playlistFromRow(row)) === connectionFingerprint(playlist)
      if (!isCurrent || this.#revisions.get(id) !== revision) return false
      db.playlists.updatePlaylist(id, { remoteUpdatedAt: revision })
      return true
    })
    if (!isStamped) logDebug(`server playlist ${id}: revision not stamped (superseded, or changed while it ran)`)
  }
}
