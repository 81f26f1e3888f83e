import { isDiskFull } from '../../../core/errors/disk_full.ts'
import { AppLogger } from '../../../core/log/logger.ts'
import { steadyTime } from '../../../core/steady_clock.ts'
import { untilAborted } from '../../../core/state/until_aborted.ts'
import { callAtSteady } from '../../../core/wall_clock.ts'
import { recordingFromRow, type Playlist, type Recording } from '../../../database/records.ts'
import type { RecordingRow } from '../../../database/schema.ts'
import type { WorkerRuntime } from '../../../platform/worker_runtime.ts'
import { effectiveEndAt, isEarlyAt, isOverAt } from '../../library/application/recording.ts'
import { captureLimits } from '../data/capture_limits.ts'
import { CaptureFailure } from '../data/capture_parts.ts'
import { captureStream } from '../data/capture_stream.ts'
import { recordingPath, type RecordingFile, type RecordingFiles } from '../data/recording_files.ts'
import { ChannelRelay } from './channel_relay.ts'
import { hasToWait } from './connection_plan.ts'
import type { OutcomeCode } from './outcome_text.ts'
import { findChannelToRecord, type ChannelToRecord } from './channel_to_record.ts'

/** Why a capture ends before its time. What is postponed begins anew when it is due. */
export type HaltReason = 'stop' | 'cancel' | 'postpone'

interface RunningCapture {
  /** Aborts with the reason. */
  readonly halting: AbortController
  readonly ended: Promise<void>
  /** The one of whose connections the capture has one. */
  playlistId: number | null
  /** What came as the user asked for it, whatever the clock said. */
  readonly isUnplanned: boolean
  end: EndTime | null
  file: RecordingFile | null
}

interface CaptureEnd {
  readonly isCancelled: boolean
  readonly failure: string | null
  /** What else the user should know. */
  readonly note: string | null
  /** Why there is nothing, should that be so. */
  readonly reason: string
}

/** Of a recording that nobody goes on with. */
const interrupted: CaptureEnd = {
  isCancelled: false,
  failure: null,
  note: 'interrupted_partial',
  reason: 'failure_interrupted',
}

/**
 * Of a recording that is being written. The next one on its connection may take its last minutes, or give them back. In
 * between nobody looks at the clock on the wall, which may be set.
 */
class EndTime {
  /** By the steady clock. */
  at = 0
  #rowAt = new Date(0)
  readonly #end: () => void
  readonly #signal: AbortSignal
  #change = new AbortController()

  constructor(at: Date, end: () => void, signal: AbortSignal) {
    this.#end = end
    this.#signal = signal
    this.moveTo(at)
  }

  moveTo(at: Date) {
    if (at.getTime() === this.#rowAt.getTime()) return
    this.#rowAt = at
    this.#endAt(steadyTime(at))
  }

  /** The clock on the wall was set. Where nobody knows whether it is right now, nothing ends earlier for that. */
  followClock(isRight: boolean) {
    const at = steadyTime(this.#rowAt)
    if (isRight || at > this.at) this.#endAt(at)
  }

  #endAt(at: number) {
    this.at = at
    this.#change.abort()
    this.#change = new AbortController()
    callAtSteady(at, this.#end, AbortSignal.any([this.#signal, this.#change.signal]))
  }
}

/** Writes recordings, from their start to what the user is told of them in the end. */
export class CaptureEngine {
  readonly #runtime: WorkerRuntime
  readonly #files: RecordingFiles
  readonly #limits: typeof captureLimits
  readonly #running = new Map<number, RunningCapture>()
  /** How recordings ended whose rows couldn't be told, and still claim to be running. */
  readonly #untold = new Map<number, CaptureEnd>()

  constructor(runtime: WorkerRuntime, files: RecordingFiles, limits = captureLimits) {
    this.#runtime = runtime
    this.#files = files
    this.#limits = limits
  }

  /**
   * Records what is due, or goes on with what an earlier run of the program has begun, and ends with it. A second call for
   * the same recording does nothing.
   */
  capture(id: number): Promise<void> {
    return this.#run(id, false, async (halted) => {
      const row = await this.#runtime.database.recordings.findById(id)
      if (row?.status === 'pending') await this.#begin(recordingFromRow(row), Promise.resolve(true), halted)
      if (row?.status === 'running') await this.#goOn(row, halted)
    })
  }

  /** Records what is on now. `stored` gives true once there is a row, and false when there won't be one. */
  captureNow(recording: Recording, stored: Promise<boolean>): Promise<void> {
    return this.#run(recording.id, true, (halted) => this.#begin(recording, stored, halted))
  }

  /** Ends when the recording has its final state. The first reason counts. False when it isn't being captured. */
  async halt(id: number, reason: HaltReason): Promise<boolean> {
    const capture = this.#running.get(id)
    if (capture) AppLogger.info(`recording: ${reason} requested for id=${id}`)
    capture?.halting.abort(reason)
    await capture?.ended
    return capture !== undefined
  }

  /** It is being captured, and nothing has come yet. */
  hasNothingOf(id: number): boolean {
    const capture = this.#running.get(id)
    return capture !== undefined && !capture.file?.bytes
  }

  /** The clock on the wall was set by so much. What was stamped by the old one moves with it, or its programme's time counts. */
  async followClock(byMs: number, isRight: boolean) {
    for (const [id, { isUnplanned, end }] of this.#running) {
      if (isUnplanned) await this.#runtime.database.recordings.moveTimes(id, byMs)
      else end?.followClock(isRight)
    }
  }

  /** Ends a row that claims to be recorded while nobody does it. False when there is nothing to do. */
  async settle(id: number): Promise<boolean> {
    if (this.#running.has(id)) return false
    const isSettled = await this.#end(id, this.#untold.get(id) ?? interrupted)
    if (isSettled) AppLogger.warn(`recording: repaired interrupted row id=${id}`)
    return isSettled
  }

  async #run(id: number, isUnplanned: boolean, work: (halted: AbortSignal) => Promise<void>) {
    if (this.#running.has(id)) return
    const halting = new AbortController()
    const ended = work(halting.signal)
      .catch(async (error: unknown) => {
        AppLogger.warn(`recording ${id} failed`, error)
        await this.#runtime.database.recordings.markFailed(id, 'failure_unexpected', new Date())
      })
      // The row stays as it is, and the next start settles it.
      .catch((error: unknown) => AppLogger.warn(`the failure of recording ${id} could not be stored`, error))
      .finally(() => this.#running.delete(id))
    this.#running.set(id, { halting, ended, playlistId: null, isUnplanned, end: null, file: null })
    await ended
  }

  async #begin(recording: Recording, stored: Promise<boolean>, halted: AbortSignal) {
    const { id } = recording
    const { recordings } = this.#runtime.database
    const source = isOverAt(recording, new Date()) ? 'missed_window' : await this.#findSource(recording, halted)
    if (typeof source !== 'string' && !halted.aborted) {
      const now = new Date()
      const begun = stored.then((isStored) => isStored && this.#markRunning(id, now))
      return this.#write(recording, source, begun, halted)
    }
    if (halted.reason === 'postpone' || !(await stored)) return
    if (halted.aborted) await recordings.transitionStatus(id, 'pending', 'cancelled', new Date())
    else await recordings.markFailed(id, source as OutcomeCode, new Date())
  }

  /** What is left of a recording goes into the same file, unless somebody has ended it. */
  async #goOn(row: RecordingRow, halted: AbortSignal) {
    const { id, scheduledEndAt, cancelRequestedAt } = row
    const recording = recordingFromRow(row)
    if (isEarlyAt(recording, new Date())) {
      await this.#runtime.database.recordings.postpone(id)
      return
    }
    const isOver = scheduledEndAt <= new Date() || cancelRequestedAt !== null || this.#untold.has(id)
    const source = isOver ? null : await this.#findSource(recording, halted)
    if (source === null || typeof source === 'string' || halted.aborted) {
      const end = { ...interrupted, isCancelled: halted.reason === 'cancel' }
      await this.#finish(id, this.#untold.get(id) ?? end)
    } else await this.#write(recording, source, Promise.resolve(true), halted)
  }

  /** With a connection for it. Gives the code for a recording that can't be had. */
  async #findSource(recording: Recording, halted: AbortSignal): Promise<ChannelToRecord | OutcomeCode> {
    const source = await findChannelToRecord(this.#runtime.database, recording)
    if (typeof source === 'string') return source
    return (await this.#takeConnection(recording, source.playlist, halted)) ?? source
  }

  /** Gives the code for a recording that finds none. */
  async #takeConnection(recording: Recording, playlist: Playlist, halted: AbortSignal): Promise<OutcomeCode | null> {
    const { id, playlistId } = recording
    const { accountMaxConnections: most } = playlist
    const waiting = new AbortController()
    callAtSteady(steadyTime(effectiveEndAt(recording)), () => waiting.abort(), waiting.signal)
    const signal = AbortSignal.any([halted, waiting.signal])
    const others = () => [...this.#running.values()].filter((capture) => capture.playlistId === playlistId)
    const isFull = () => hasToWait(others().length, most)
    while (isFull() && !signal.aborted) {
      await Promise.race([...others().map(({ ended }) => ended), untilAborted(signal)])
    }
    waiting.abort()
    if (isFull()) return most === 1 ? 'failure_socket_unavailable' : 'failure_capacity_exceeded'
    this.#running.get(id)!.playlistId = playlistId
    return null
  }

  /** `begun` gives false when nobody wants the recording any more. */
  async #write(recording: Recording, source: ChannelToRecord, begun: Promise<boolean>, halted: AbortSignal) {
    const { id, status, filePath, scheduledStartAt, scheduledEndAt } = recording
    const isResumed = status === 'running'
    const over = new AbortController()
    const signal = AbortSignal.any([halted, over.signal])
    const end = new EndTime(scheduledEndAt, () => over.abort(), signal)
    const capture = this.#running.get(id)!
    capture.end = end
    let file: RecordingFile | null = null
    // While an import writes, the row has to wait. What is on doesn't.
    begun
      .then((isWanted) => (isWanted ? this.#attend(id, () => file?.bytes ?? 0, end, over) : over.abort()))
      .catch(() => over.abort())
    let note: CaptureEnd['note'] = isResumed ? 'partial_gap' : null
    let failure: CaptureEnd['failure'] = null
    let reason: string | null = 'failure_unusable_media'
    try {
      // What was postponed may have begun rightly, and the clock was wrong when that was judged.
      file = await this.#files.open(recordingPath(id), isResumed || filePath !== null)
      capture.file = file
      const mostFileBytes = recording.mostFileBytes ?? (await this.#shareOfDisk(id, file, begun))
      const caughtUntil = file.bytes > 0 && file.writtenAt > scheduledStartAt ? file.writtenAt : scheduledStartAt
      AppLogger.info(`recording: id=${id} ${isResumed ? 'goes on' : 'begins'}, channel="${source.channel.name}"`)
      const begunAt = recording.startedAt ?? new Date()
      const watcher = {
        get begunAt() {
          return capture.file?.bytes ? begunAt : null
        },
        // It has its programme, so that nothing is missing.
        giveWay: () => end.moveTo(recording.programmeEndAt ?? new Date()),
      }
      const relay = new ChannelRelay(this.#runtime, recording, source, watcher, over.signal)
      reason = await captureStream({
        id,
        connect: () => relay.address(),
        isLoginRefused: () => relay.isLoginRefused(),
        http: this.#runtime.http,
        file,
        signal,
        limits: { ...this.#limits, mostFileBytes },
        get endAt() {
          return new Date(end.at)
        },
        caughtUntil: new Date(steadyTime(caughtUntil)),
        note: (code) => (note = note === null || note === 'started_late' ? code : note),
      })
    } catch (error) {
      const isStorage = isDiskFull(error)
      failure = error instanceof CaptureFailure ? error.code : isStorage ? 'failure_storage' : 'failure_unexpected'
      AppLogger.warn(`recording: id=${id} failed: ${failure}`, error)
    }
    const endedBy = signal.reason as unknown
    over.abort()
    await file?.close().catch(() => (failure ??= 'failure_storage'))
    if (!(await begun)) await this.#files.remove(recordingPath(id))
    else if (endedBy === 'postpone') await this.#runtime.database.recordings.postpone(id)
    else {
      // Whoever stops it before anything could come hears of no failure.
      const isCancelled = endedBy === 'cancel' || (endedBy === 'stop' && reason === null && !file?.bytes)
      const end = { isCancelled: !failure && isCancelled, failure, note, reason: reason ?? 'failure_unusable_media' }
      await this.#finish(id, end)
    }
  }

  /** How large a file may become that begins now. It is kept for a restart, when others have taken some of the room. */
  async #shareOfDisk(id: number, file: RecordingFile, begun: Promise<boolean>): Promise<number> {
    const half = Math.floor((file.bytes + (await this.#files.freeBytes())) / 2)
    const most = Math.max(this.#limits.mostFileBytes, half)
    begun
      .then((isWanted) => (isWanted ? this.#runtime.database.recordings.setMostFileBytes(id, most) : undefined))
      .catch((error: unknown) => AppLogger.info(`recording: id=${id} keeps no limit: ${String(error)}`))
    return most
  }

  #markRunning(id: number, at: Date): Promise<boolean> {
    return this.#runtime.database.transaction(({ recordings }) => {
      if (!recordings.markRunning(id, at)) return false
      recordings.setFilePath(id, recordingPath(id))
      return true
    })
  }

  /** Tells the row how large the file is, and ends the recording when the row says so, until `over` aborts. */
  #attend(id: number, fileBytes: () => number, end: EndTime, over: AbortController) {
    const { signal } = over
    const { recordings } = this.#runtime.database
    if (signal.aborted) return
    let ending: NodeJS.Timeout | undefined
    const follow = (row: RecordingRow | null) => {
      if (!row) return over.abort()
      // Somebody may only reach the database, or delete the playlist. The page asks the engine itself.
      if (row.cancelRequestedAt) ending ??= setTimeout(() => over.abort(), this.#limits.undoMs)
      else {
        clearTimeout(ending)
        ending = undefined
      }
      end.moveTo(row.scheduledEndAt)
    }
    const stopWatching = recordings.findById.watch([id], follow, (error) =>
      AppLogger.warn(`recording ${id} no longer hears of changes in the database`, error),
    )
    const ticking = setInterval(() => {
      recordings.setFileSize(id, fileBytes()).catch(() => {}) // the next one may work, and the last one counts
    }, this.#limits.sizeTickMs)
    signal.addEventListener('abort', () => {
      stopWatching()
      clearTimeout(ending)
      clearInterval(ticking)
    })
  }

  async #finish(id: number, end: CaptureEnd) {
    const store = () => this.#end(id, end)
    try {
      await store().catch(store)
    } catch (error) {
      // It stays as running, and is settled later.
      AppLogger.warn(`the end of recording ${id} could not be stored`, error)
      this.#untold.set(id, end)
    }
  }

  /** What was caught can be watched, however it ended. False when the row has an end already. */
  async #end(id: number, { isCancelled, failure, note, reason }: CaptureEnd): Promise<boolean> {
    const bytes = await this.#files.usableBytes(recordingPath(id))
    const code = isCancelled ? null : (failure ?? (bytes > 0 ? note : reason))
    const status = isCancelled ? 'cancelled' : failure || bytes === 0 ? 'failed' : 'completed'
    return this.#runtime.database.transaction(({ recordings }) => {
      if (!recordings.transitionStatus(id, 'running', status, new Date(), code)) return false
      recordings.setFileSize(id, bytes)
      if (bytes > 0) recordings.markUsableMedia(id)
      return true
    })
  }
}
