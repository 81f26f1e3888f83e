import { AppLogger } from '../../../core/log/logger.ts'
import { callAt } from '../../../core/wall_clock.ts'
import { recordingFromRow, type Recording } from '../../../database/records.ts'
import type { WorkerRuntime } from '../../../platform/worker_runtime.ts'
import { channelHttpHeaders } from '../../live/application/channel_playback.ts'
import { captureLimits } from '../data/capture_limits.ts'
import { CaptureFailure, captureStream } from '../data/capture_stream.ts'
import { recordingPath, type RecordingFiles } from '../data/recording_files.ts'
import { isOverAt } from './recording.ts'
import { findRecordingSource } from './recording_source.ts'

/** Why a capture ends before its time. */
export type HaltReason = 'stop' | 'cancel'

interface RunningCapture {
  /** Aborts with the reason. */
  readonly halting: AbortController
  readonly ended: Promise<void>
}

/** A start so late is told. */
const lateMs = 60_000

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

  isCapturing(id: number): boolean {
    return this.#running.has(id)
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
    this.#running.set(id, { halting, ended })
    await ended
  }

  /** Ends when the recording has its final state. The first reason counts. False when it isn't being captured. */
  async halt(id: number, reason: HaltReason): Promise<boolean> {
    const capture = this.#running.get(id)
    capture?.halting.abort(reason)
    await capture?.ended
    return capture !== undefined
  }

  async #capture(id: number, halted: AbortSignal) {
    const { database } = this.#runtime
    const { recordings } = database
    const recording = await this.#find(id)
    if (recording?.status !== 'pending') return
    const isMissed = isOverAt(recording, new Date())
    const source = isMissed ? 'missed_window' : await findRecordingSource(database, recording)
    if (typeof source === 'string') {
      await recordings.markFailed(id, source, new Date())
      return
    }
    if (!(await recordings.markRunning(id, new Date()))) return
    // The next recording may have taken some of its time while it was waiting.
    await this.#write((await this.#find(id))!, source, halted)
  }

  async #write(recording: Recording, { channel, playlist }: CaptureSource, halted: AbortSignal) {
    const { id, scheduledStartAt, startedAt, scheduledEndAt } = recording
    const { http, platform, database } = this.#runtime
    const { recordings } = database
    const path = recordingPath(id)
    const over = new AbortController()
    const signal = AbortSignal.any([halted, over.signal])
    let note = startedAt!.getTime() - scheduledStartAt.getTime() > lateMs ? 'started_late' : null
    let failure: string | null = null

    const file = await this.#files.create(path)
    await recordings.setFilePath(id, path)
    callAt(scheduledEndAt, () => over.abort(), signal)
    const ticking = setInterval(() => {
      recordings.setFileSize(id, file.bytes).catch(() => {}) // the next one may work, and the last one counts
    }, this.#limits.sizeTickMs)
    const ending = new AbortController()
    try {
      const headers = channelHttpHeaders(playlist, channel)
      const address = await new Promise<string>((resolve, reject) => {
        platform.media.relayToRecorder(channel.streamUrl, headers, resolve, ending.signal).catch(reject)
      })
      await captureStream({
        address,
        http,
        file,
        signal,
        limits: this.#limits,
        note: (code) => (note = note === null || note === 'started_late' ? code : note),
      })
    } catch (error) {
      failure = error instanceof CaptureFailure ? error.code : 'failure_unexpected'
      AppLogger.warn(`recording ${id} has ended early (${failure})`, error)
    }
    ending.abort()
    over.abort()
    clearInterval(ticking)
    await file.close().catch(() => (failure ??= 'failure_storage'))

    const isUsable = await this.#files.isUsable(path)
    const isCancelled = !failure && signal.reason === 'cancel'
    if (!isUsable && !isCancelled) failure ??= 'failure_unusable_media'
    const status = failure ? 'failed' : isCancelled ? 'cancelled' : 'completed'
    await recordings.setFileSize(id, file.bytes)
    if (isUsable) await recordings.markUsableMedia(id)
    await recordings.transitionStatus(id, 'running', status, new Date(), failure ?? (isCancelled ? null : note))
  }

  async #find(id: number): Promise<Recording | null> {
    const row = await this.#runtime.database.recordings.findById(id)
    return row && recordingFromRow(row)
  }
}

type CaptureSource = Exclude<Awaited<ReturnType<typeof findRecordingSource>>, string>
