import { AppLogger } from '../../../core/log/logger.ts'
import { redactUrl } from '../../../core/log/redaction.ts'
import { createSourceHttpClient } from '../../../core/network/provider_client.ts'
import { playlistFromRow, type EpgSource } from '../../../database/records.ts'
import type { WorkerRuntime } from '../../../platform/worker_runtime.ts'
import { EpgException, EpgFetchException } from '../data/epg_exceptions.ts'
import { fetchGuideFeed, guideUrl } from '../data/guide_feed.ts'
import type { GuideBatch } from '../data/guide_reader.ts'
import { GuideWriter } from '../data/guide_writer.ts'
import { ClaimLost, type RefreshClaim } from '../data/refresh_claim.ts'
import { storeEpgRefreshTimings } from './epg_refresh_timings.ts'

export interface EpgRefreshReport {
  channelsImported: number
  /** Without those that were taken over from the old guide. */
  programmesImported: number
  durationMs: number
  /** What went wrong without stopping the refresh, such as a source that failed. */
  errors: string[]
  /** Nothing was done: another worker is refreshing this guide. */
  skipped: boolean
}

/** Tells the running step by its key, and how many programmes are written. */
export type GuideProgress = (phaseKey: string, done?: number) => void

/** Reads a feed, packed or not. `source` is what messages call it. */
export type ReadGuide = (feed: AsyncIterable<Uint8Array>, source: string) => AsyncIterable<GuideBatch>

/** One refresh of a playlist's guide, from its sources to the database. */
export class GuideImport {
  readonly #runtime: WorkerRuntime
  readonly #readGuide: ReadGuide
  readonly #playlistId: number
  readonly #claim: RefreshClaim
  readonly #onProgress: GuideProgress
  readonly #writer: GuideWriter
  readonly #errors: string[] = []
  /** The old guide fills the gaps then. */
  #isIncomplete = false
  #parseMs = 0

  constructor(
    runtime: WorkerRuntime,
    readGuide: ReadGuide,
    playlistId: number,
    claim: RefreshClaim,
    onProgress: GuideProgress,
  ) {
    this.#runtime = runtime
    this.#readGuide = readGuide
    this.#playlistId = playlistId
    this.#claim = claim
    this.#onProgress = onProgress
    this.#writer = new GuideWriter(runtime.database, playlistId, claim)
  }

  /** Fails with an `EpgException` when no source has given a guide. The old one stays then. */
  async run(): Promise<EpgRefreshReport> {
    const writer = this.#writer
    const startedAt = performance.now()
    let downloadMs = 0
    let channelsMatched = 0
    let success = false
    try {
      this.#onProgress('preparing_guide_database')
      await writer.cleanUp()
      const downloadStartedAt = performance.now()
      await this.#importSources()
      downloadMs = performance.now() - downloadStartedAt
      if (writer.counts.channels === 0 && (await writer.hasOldGuide())) {
        throw new EpgFetchException('EPG refresh produced no usable data')
      }
      await this.#carryOver()
      await writer.publish()
      this.#onProgress('cleaning_up_old_guide')
      await writer.cleanUp()
      success = true
      channelsMatched = await this.#finish()
    } finally {
      await storeEpgRefreshTimings(this.#runtime.settings, {
        downloadMs: Math.trunc(downloadMs),
        parseMs: Math.trunc(this.#parseMs),
        dbWriteMs: Math.trunc(writer.spentMs),
        totalMs: Math.trunc(performance.now() - startedAt),
        programmesWritten: writer.counts.programmes,
        channelsMatched,
        success,
        completedAt: new Date().toISOString(),
      })
    }
    const { channels, programmes, duplicates, programmesOfUnknown } = writer.counts
    if (duplicates > 0) this.#errors.push(`${duplicates} duplicate programmes deduped across sources`)
    if (programmesOfUnknown > 0) this.#errors.push(`${programmesOfUnknown} programmes referenced unknown channels`)
    return {
      channelsImported: channels,
      programmesImported: programmes,
      durationMs: Math.trunc(performance.now() - startedAt),
      errors: this.#errors,
      skipped: false,
    }
  }

  /** Nothing of this makes a published guide worse, so failures are only logged. */
  async #finish(): Promise<number> {
    const { database } = this.#runtime
    try {
      await database.checkpoint()
      return await database.epgProgrammes.countMatchedChannels(this.#playlistId)
    } catch (error) {
      AppLogger.warn(`EPG: the guide of playlist ${this.#playlistId} is there, but not the work after it`, error)
      return 0
    }
  }

  /** Fails when all sources do. */
  async #importSources() {
    const { database } = this.#runtime
    const row = await database.playlists.findPlaylistRow(this.#playlistId)
    if (!row) throw new Error(`Playlist ${this.#playlistId} was deleted during EPG refresh`)
    const playlist = playlistFromRow(row)
    const http = createSourceHttpClient(this.#runtime, playlist)
    const importFeed = (url: string) => this.#importFeed(fetchGuideFeed(http, url), redactUrl(url))

    const sources = (await database.epgSources.selectSources(this.#playlistId)).filter(({ isEnabled }) => isEnabled)
    if (sources.length === 0) {
      this.#onProgress('downloading_epg')
      const url = guideUrl(playlist)
      if (url === null) {
        throw new EpgFetchException('Playlist has no EPG URL configured and is not an Xtream playlist')
      }
      return importFeed(url)
    }
    let failures = 0
    for (const [index, source] of sources.entries()) {
      this.#onProgress(`downloading_epg_source:${index + 1}:${sources.length}`)
      try {
        await importFeed(source.url)
        await database.epgSources.markRefreshed(source.id, null)
      } catch (error) {
        if (!(error instanceof EpgException)) throw error
        await this.#noteFailure(source, error)
        if (++failures === sources.length) throw error
        this.#isIncomplete = true
      }
    }
  }

  async #noteFailure({ id, url, displayName }: EpgSource, { message }: EpgException) {
    AppLogger.warn(`EPG source ${id} (${redactUrl(url)}) failed: ${message}`)
    this.#errors.push(`Source "${displayName ?? redactUrl(url)}": ${message}`)
    await this.#runtime.database.epgSources.markRefreshed(id, message)
  }

  async #importFeed(feed: AsyncIterable<Uint8Array>, source: string) {
    let waitingSince = performance.now()
    for await (const batch of this.#readGuide(this.#keepingClaim(feed), source)) {
      this.#parseMs += performance.now() - waitingSince
      await this.#writer.write(batch)
      if (batch.isCutOff) {
        this.#isIncomplete = true
        this.#errors.push(`EPG feed from ${source} ended early`)
      }
      this.#onProgress('writing_epg', this.#writer.counts.programmes)
      waitingSince = performance.now()
    }
  }

  /** A slow download may take longer than a claim lasts. */
  async *#keepingClaim(feed: AsyncIterable<Uint8Array>) {
    for await (const chunk of feed) {
      await this.#claim.renew()
      yield chunk
    }
  }

  async #carryOver() {
    const everything = this.#isIncomplete
    try {
      await this.#writer.carryOver({ everything })
    } catch (error) {
      // A new guide without a past to replay is worth having, one without a source's part isn't.
      if (everything || error instanceof ClaimLost) throw error
      AppLogger.warn(`EPG import: playlist ${this.#playlistId} kept no catch-up past — ${String(error)}`)
    }
  }
}
