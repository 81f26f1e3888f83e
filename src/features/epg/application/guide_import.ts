import { AppLogger } from '../../../core/log/logger.ts'
import { redactUrl } from '../../../core/log/redaction.ts'
import { createSourceHttpClient } from '../../../core/network/provider_client.ts'
import { playlistFromRow, type EpgSource } from '../../../database/records.ts'
import { isClockRight } from '../../../platform/right_clock.ts'
import type { WorkerRuntime } from '../../../platform/worker_runtime.ts'
import type { ImportStep } from '../../catalogue/import_steps.ts'
import { EpgException, EpgFetchException, NoFittingProgramme, NoGuideSource } from '../data/epg_exceptions.ts'
import { fetchGuideFeed, ownGuideUrl } from '../data/guide_feed.ts'
import type { GuideBatch, GuideRequest } from '../data/guide_reader.ts'
import { enabledIds, GuideWriter } from '../data/guide_writer.ts'
import { ClaimLost, type RefreshClaim } from '../data/refresh_claim.ts'
import { storeEpgRefreshTimings } from './epg_refresh_timings.ts'
import { guideProblem, writeSourceError } from './source_errors.ts'

export interface EpgRefreshReport {
  channelsImported: number
  /** Programmes that the sources have sent, without those copied from the old guide. */
  programmesImported: number
  durationMs: number
  /** What went wrong without stopping the refresh, such as a source that failed. */
  errors: string[]
  /** True if nothing was done, because another worker is refreshing this guide. */
  skipped: boolean
}

/** Reports the step that a refresh has reached, and while it writes, how many programmes are written. */
export type GuideProgress = (step: ImportStep, done?: number) => void

/** The added source that is being fetched. */
export interface FetchedSource {
  id: number
  /** Programmes for the playlist's channels that the source has sent so far. */
  programmes: number
}

/** Reads the channels and programmes of a feed, gzipped or not. */
export type ReadGuide = (feed: AsyncIterable<Uint8Array>, request: GuideRequest) => AsyncIterable<GuideBatch>

/** One refresh of a playlist's guide, from its sources to the database. */
export class GuideImport {
  readonly #runtime: WorkerRuntime
  readonly #readGuide: ReadGuide
  readonly #playlistId: number
  readonly #claim: RefreshClaim
  readonly #onProgress: GuideProgress
  readonly #isUnasked: boolean
  readonly #writer: GuideWriter
  readonly #errors: string[] = []
  /** The ids of the playlist's channels. Programmes of other channels are left out, since nobody could see them. */
  #channelIds: ReadonlySet<string> = new Set()
  #sourceIds: ReadonlySet<number> = new Set()
  #enabledIds: ReadonlySet<number> = new Set()
  readonly #fetchedIds: number[] = []
  /** Whether a source has failed or ended early. The old guide then fills the gaps. */
  #isIncomplete = false
  #hasLostSource = false
  #parseMs = 0
  fetching: FetchedSource | null = null

  constructor(
    runtime: WorkerRuntime,
    readGuide: ReadGuide,
    playlistId: number,
    claim: RefreshClaim,
    onProgress: GuideProgress,
    isUnasked: boolean,
  ) {
    this.#runtime = runtime
    this.#readGuide = readGuide
    this.#playlistId = playlistId
    this.#claim = claim
    this.#onProgress = onProgress
    this.#isUnasked = isUnasked
    this.#writer = new GuideWriter(runtime.database, playlistId, claim)
  }

  /** Throws an `EpgException`, and leaves the old guide in place, when no source has given a new one. */
  async run(): Promise<EpgRefreshReport> {
    const writer = this.#writer
    const { database } = this.#runtime
    const startedAt = performance.now()
    let downloadMs = 0
    let channelsMatched = 0
    let success = false
    try {
      this.#onProgress('preparing_guide_database')
      await writer.cleanUp()
      this.#channelIds = new Set(await database.epgChannels.selectWantedIds(this.#playlistId))
      const downloadStartedAt = performance.now()
      await this.#importSources()
      downloadMs = performance.now() - downloadStartedAt
      const hasOldGuide = () => database.epgProgrammes.countMatchedChannels(this.#playlistId)
      if (writer.counts.programmes === 0 && (await hasOldGuide())) {
        throw new EpgFetchException('EPG refresh produced no usable data')
      }
      await this.#carryOver()
      success = await writer.publish(this.#enabledIds)
      this.#hasLostSource = !success
      // Marks the sources as fetched only after the new guide is published. If the refresh dies earlier, a newly added
      // source still counts as new, and is fetched again.
      if (success) for (const id of this.#fetchedIds) await database.epgSources.markRefreshed(id, null)
      channelsMatched = await this.#finish()
    } catch (error) {
      if (error instanceof EpgException) await this.#forgetLostSources()
      if (!(error instanceof ClaimLost)) await this.#discard()
      throw error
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

  /** Whether channels or sources were added while this refresh ran, or a source that it used was taken away. */
  async isOutdated(): Promise<boolean> {
    if (this.#hasLostSource) return true
    const { epgChannels, epgSources } = this.#runtime.database
    const channelIds = await epgChannels.selectWantedIds(this.#playlistId)
    const sources = await epgSources.selectSources(this.#playlistId)
    return channelIds.some((id) => !this.#channelIds.has(id)) || sources.some(({ id }) => !this.#sourceIds.has(id))
  }

  /** Cleans up after the new guide is published. A failure is only logged, since the new guide is there. */
  async #finish(): Promise<number> {
    const { database } = this.#runtime
    try {
      this.#onProgress('cleaning_up_old_guide')
      await this.#writer.cleanUp()
      await database.checkpoint()
      return await database.epgProgrammes.countMatchedChannels(this.#playlistId)
    } catch (error) {
      AppLogger.warn(`EPG: the guide of playlist ${this.#playlistId} is there, but not the work after it`, error)
      return 0
    }
  }

  /** Deletes what a failed refresh has written. If the guide always fails, nothing else would delete those rows. */
  async #discard() {
    try {
      await this.#writer.cleanUp()
    } catch (error) {
      AppLogger.warn(`EPG: what a failed refresh of playlist ${this.#playlistId} wrote stays until the next`, error)
    }
  }

  /** Imports the added sources, then the playlist's own guide, which fills the gaps. Throws when all of them fail. */
  async #importSources() {
    const { database } = this.#runtime
    const row = await database.playlists.findPlaylistRow(this.#playlistId)
    if (!row) throw new Error(`Playlist ${this.#playlistId} was deleted during EPG refresh`)
    const playlist = playlistFromRow(row)
    const http = createSourceHttpClient(this.#runtime, playlist)
    const sources = await database.epgSources.selectSources(this.#playlistId)
    this.#sourceIds = new Set(sources.map(({ id }) => id))
    const enabled = sources.filter(({ isEnabled }) => isEnabled)
    this.#enabledIds = enabledIds(sources)
    const feeds: { url: string; source: EpgSource | null }[] = enabled.map((source) => ({ url: source.url, source }))
    const ownUrl = ownGuideUrl(playlist, sources)
    if (ownUrl !== null) feeds.push({ url: ownUrl, source: null })

    let hasGuide = false
    let failure: EpgException | null = null
    if (feeds.length === 0) {
      failure = new NoGuideSource('Playlist has no EPG URL configured and is not an Xtream playlist')
    }
    for (const [index, { url, source }] of feeds.entries()) {
      this.fetching = source && { id: source.id, programmes: 0 }
      this.#writer.sourceId = source && source.id
      this.#onProgress(source ? `downloading_epg_source:${index + 1}:${enabled.length}` : 'downloading_epg')
      try {
        await this.#importFeed(fetchGuideFeed(http, url), redactUrl(url))
        if (source && this.fetching?.programmes === 0)
          await this.#noteFailure(source, new NoFittingProgramme('nothing for the playlist'))
        else if (source) this.#fetchedIds.push(source.id)
        hasGuide = true
      } catch (error) {
        if (!(error instanceof EpgException)) throw error
        AppLogger.warn(`EPG source ${redactUrl(url)} failed: ${error.message}`)
        if (source) await this.#noteFailure(source, error)
        this.#isIncomplete = true
        failure = error
      }
      await this.#writer.endSource()
    }
    this.fetching = null
    const { settings } = this.#runtime
    const { key } = guideProblem(this.#playlistId)
    await (failure ? settings.set(key, writeSourceError(failure)) : settings.remove(key))
    if (failure && !hasGuide) throw failure
  }

  async #noteFailure({ id, url, displayName }: EpgSource, error: EpgException) {
    this.#errors.push(`Source "${displayName ?? redactUrl(url)}": ${error.message}`)
    await this.#runtime.database.epgSources.markRefreshed(id, writeSourceError(error))
  }

  async #importFeed(feed: AsyncIterable<Uint8Array>, source: string) {
    let waitingSince = performance.now()
    for await (const batch of this.#readGuide(this.#keepingClaim(feed), { source, channelIds: this.#channelIds })) {
      const readAt = performance.now()
      this.#parseMs += readAt - waitingSince
      await this.#writer.write(batch)
      // Pauses as long as the batch has taken: a picture may be playing on a processor that is just fast enough.
      if (this.#isUnasked) await new Promise((resolve) => setTimeout(resolve, performance.now() - readAt))
      if (batch.isCutOff) {
        this.#isIncomplete = true
        this.#errors.push(`EPG feed from ${source} ended early`)
      }
      if (this.fetching) this.fetching.programmes += batch.programmes.length
      this.#onProgress('writing_epg', this.#writer.counts.programmes)
      waitingSince = performance.now()
    }
  }

  /** Renews the claim with each chunk, since a slow download may take longer than a claim lasts. */
  async *#keepingClaim(feed: AsyncIterable<Uint8Array>) {
    for await (const chunk of feed) {
      await this.#claim.renew()
      yield chunk
    }
  }

  /** Takes the programmes of deleted sources out of the old guide when no source has given a new one. */
  async #forgetLostSources() {
    const row = await this.#runtime.database.playlists.findPlaylistRow(this.#playlistId)
    if (!row?.isEpgOutdated) return
    this.#isIncomplete = true
    await this.#carryOver()
    await this.#writer.publish(new Set())
  }

  async #carryOver() {
    const everything = this.#isIncomplete
    try {
      await this.#writer.carryOver({ everything, isTimeKnown: await isClockRight(this.#runtime) })
    } catch (error) {
      // A new guide that lacks only the past programmes for replay is still published. One that lacks the old
      // programmes of a failed source isn't, since they would be lost.
      if (everything || error instanceof ClaimLost) throw error
      AppLogger.warn(`EPG import: playlist ${this.#playlistId} kept no catch-up past — ${String(error)}`)
    }
  }
}
