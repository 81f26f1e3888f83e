import { isDiskFull } from '../../../core/errors/disk_full.ts'
import { AppLogger } from '../../../core/log/logger.ts'
import { untilAborted } from '../../../core/state/until_aborted.ts'
import { callAt } from '../../../core/wall_clock.ts'
import { recordingFromRow, type Playlist, type Recording, type RecordingStatus } from '../../../database/records.ts'
import type { RecordingRow } from '../../../database/schema.ts'
import type { WorkerRuntime } from '../../../platform/worker_runtime.ts'
import { channelHttpHeaders } from '../../library/application/channel_playback.ts'
import { captureLimits } from '../data/capture_limits.ts'
import { CaptureFailure } from '../data/capture_parts.ts'
import { captureStream } from '../data/capture_stream.ts'
import { recordingPath, type RecordingFile, type RecordingFiles } from '../data/recording_files.ts'
import type { OutcomeCode } from './outcome_text.ts'
import { effectiveEndAt, isOverAt } from '../../library/application/recording.ts'
import { findRecordingSource, type RecordingSource } from './recording_source.ts'

/** Why a capture ends before its time. */
export type HaltReason = 'stop' | 'cancel'

interface RunningCapture {
  /** Aborts with the reason. */
  readonly halting: AbortController
  readonly ended: Promise<void>
  /** Whose only connection it has. */
  playlistId: number | null
}

interface CaptureEnd {
  isCancelled: boolean
  failure: string | null
  /** What else the user should know. */
  note: string | null
  /** Why there is nothing, should that be so. */
  reason: string
}

/** Writes recordings, from their start to what the user is told of them in the end. */
export class CaptureEngine {
  readonly #runtime: WorkerRuntime
  readonly #files: RecordingFiles
  readonly #limits: typeof captureLimits
  readonly #running = new Map<number, RunningCapture>()

  constructor(runtime: WorkerRuntime, files: RecordingFiles, limits = captureLimits) {
    this.#runtime = runtime
    this.#files = files
    this.#limits = limits
  }

  /** Records what is due, and ends with it. A second call for the same recording does nothing. */
  async capture(id: number) {
    if (this.#running.has(id)) return
    const halting = new AbortController()
    const ended = this.#capture(id, halting.signal)
      .catch(async (error: unknown) => {
        AppLogger.warn(`recording ${id} failed`, error)
        await this.#runtime.database.recordings.markFailed(id, 'failure_unexpected', new Date())
      })
      // The row stays as it is, and the next start settles it.
      .catch((error: unknown) => AppLogger.warn(`the failure of recording ${id} could not be stored`, error))
      .finally(() => this.#running.delete(id))
    this.#running.set(id, { halting, ended, playlistId: null })
    await ended
  }

  /** Ends when the recording has its final state. The first reason counts. False when it isn't being captured. */
  async halt(id: number, reason: HaltReason): Promise<boolean> {
    const capture = this.#running.get(id)
    if (capture) AppLogger.info(`recording: user requested ${reason} for id=${id}`)
    capture?.halting.abort(reason)
    await capture?.ended
    return capture !== undefined
  }

  /** Ends a row that claims to be recorded while nobody does it, as after a crash. False when there is nothing to do. */
  async settle(id: number): Promise<boolean> {
    if (this.#running.has(id)) return false
    const bytes = await this.#files.usableBytes(recordingPath(id))
    if (this.#running.has(id)) return false
    const isSettled = await (bytes > 0
      ? this.#end(id, bytes, 'completed', 'interrupted_partial')
      : this.#end(id, bytes, 'failed', 'failure_interrupted'))
    if (isSettled) AppLogger.warn(`recording: repaired interrupted row id=${id} (usable=${bytes > 0})`)
    return isSettled
  }

  async #capture(id: number, halted: AbortSignal) {
    const { database } = this.#runtime
    const recording = await this.#find(id)
    if (recording?.status !== 'pending') return
    const isMissed = isOverAt(recording, new Date())
    const source = isMissed ? 'missed_window' : await findRecordingSource(database, recording)
    const failure = typeof source === 'string' ? source : await this.#takeConnection(recording, source.playlist, halted)
    if (halted.aborted) await database.recordings.transitionStatus(id, 'pending', 'cancelled', new Date())
    else if (failure) await database.recordings.markFailed(id, failure, new Date())
    else if (await database.recordings.markRunning(id, new Date())) {
      // The next recording may have taken some of its time while it was waiting.
      await this.#write((await this.#find(id))!, source as RecordingSource, halted)
    }
  }

  /** Gives the code for a recording that finds none. */
  async #takeConnection(recording: Recording, playlist: Playlist, halted: AbortSignal): Promise<OutcomeCode | null> {
    const { id, playlistId } = recording
    const { accountMaxConnections: most } = playlist
    if (!most || most < 1) return null
    if (most > 1) {
      const others = await this.#runtime.database.recordings.countOtherRunning(id, playlistId, new Date())
      return others < most ? null : 'failure_capacity_exceeded'
    }
    const waiting = new AbortController()
    callAt(effectiveEndAt(recording), () => waiting.abort(), waiting.signal)
    const signal = AbortSignal.any([halted, waiting.signal])
    const findOther = () => [...this.#running.values()].find((capture) => capture.playlistId === playlistId)
    for (let other = findOther(); other && !signal.aborted; other = findOther()) {
      await Promise.race([other.ended, untilAborted(signal)])
    }
    const isFree = !signal.aborted
    waiting.abort()
    if (!isFree) return 'failure_socket_unavailable'
    this.#running.get(id)!.playlistId = playlistId
    return null
  }

  async #write(recording: Recording, source: RecordingSource, halted: AbortSignal) {
    const { id, scheduledStartAt, scheduledEndAt } = recording
    const { recordings } = this.#runtime.database
    const over = new AbortController()
    const signal = AbortSignal.any([halted, over.signal])
    callAt(scheduledEndAt, () => over.abort(), signal)
    // Somebody may only reach the database, or delete the playlist. The page asks the engine itself.
    const endIfUnwanted = (row: RecordingRow | null) => (!row || row.cancelRequestedAt) && over.abort()
    const stopWatching = recordings.findById.watch([id], endIfUnwanted, (error) =>
      AppLogger.warn(`recording ${id} no longer hears of changes in the database`, error),
    )
    let file: RecordingFile | null = null
    const ticking = setInterval(() => {
      if (file) recordings.setFileSize(id, file.bytes).catch(() => {}) // the next one may work, and the last one counts
    }, this.#limits.sizeTickMs)
    let note: CaptureEnd['note'] = null
    let failure: CaptureEnd['failure'] = null
    let reason = 'failure_unusable_media'
    try {
      await recordings.setFilePath(id, recordingPath(id))
      file = await this.#files.create(recordingPath(id))
      AppLogger.info(`recording: id=${id} begins, channel="${source.channel.name}"`)
      reason = await captureStream({
        id,
        address: await this.#openRelay(source, over.signal),
        http: this.#runtime.http,
        file,
        signal,
        limits: this.#limits,
        endAt: scheduledEndAt,
        caughtUntil: scheduledStartAt,
        note: (code) => (note = note === null || note === 'started_late' ? code : note),
      })
    } catch (error) {
      const isStorage = isDiskFull(error)
      failure = error instanceof CaptureFailure ? error.code : isStorage ? 'failure_storage' : 'failure_unexpected'
      AppLogger.warn(`recording: id=${id} failed: ${failure}`, error)
    }
    const isCancelled = !failure && signal.reason === 'cancel'
    over.abort()
    stopWatching()
    clearInterval(ticking)
    await file?.close().catch(() => (failure ??= 'failure_storage'))
    await this.#finish(id, { isCancelled, failure, note, reason })
  }

  /** The host fetches the stream, until the signal aborts: it knows what else is open at the provider. */
  #openRelay({ channel, playlist }: RecordingSource, signal: AbortSignal): Promise<string> {
    const { media } = this.#runtime.platform
    const headers = channelHttpHeaders(playlist, channel)
    return new Promise((resolve, reject) => {
      media.relayToRecorder(channel.streamUrl, headers, playlist.accountMaxConnections, resolve, signal).catch(reject)
    })
  }

  async #finish(id: number, { isCancelled, failure, note, reason }: CaptureEnd) {
    const bytes = await this.#files.usableBytes(recordingPath(id))
    const code = isCancelled ? null : (failure ?? (bytes > 0 ? note : reason))
    const status = isCancelled ? 'cancelled' : failure || bytes === 0 ? 'failed' : 'completed'
    const store = () => this.#end(id, bytes, status, code)
    // Otherwise it stays as running, and is settled later.
    await store()
      .catch(store)
      .catch((error: unknown) => AppLogger.warn(`the end of recording ${id} could not be stored`, error))
  }

  /** What was caught can be watched, however it ended. */
  #end(id: number, bytes: number, status: RecordingStatus, code: string | null): Promise<boolean> {
    return this.#runtime.database.transaction(({ recordings }) => {
      if (!recordings.transitionStatus(id, 'running', status, new Date(), code)) return false
      recordings.setFileSize(id, bytes)
      if (bytes > 0) recordings.markUsableMedia(id)
      return true
    })
  }

  async #find(id: number): Promise<Recording | null> {
    const row = await this.#runtime.database.recordings.findById(id)
    return row && recordingFromRow(row)
  }
}
