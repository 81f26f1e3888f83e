import type { Connection } from './connection.ts'
import type { PlaylistKind, RecordingStatus } from './records.ts'
import { insertRow } from './row_writes.ts'
import {
  recordingFileDeletions,
  recordings,
  type NewRecording,
  type RecordingFileDeletionRow,
  type RecordingRow,
} from './schema.ts'
import type { Rows } from './table.ts'

const ofPresentPlaylist = 'playlist_id IN (SELECT id FROM playlists WHERE deleted_at IS NULL)'

type RecordingTimes = Pick<
  RecordingRow,
  'id' | 'scheduledStartAt' | 'scheduledEndAt' | 'programmeEndAt' | 'effectiveWakeAt' | 'programTitleAtRecordTime'
>

/**
 * Recordings and the deletion of their files. The page and the recordings worker change the same rows. So most changes
 * of the status are made only if the row still has the expected one, and return whether it had.
 */
export class RecordingDao {
  readonly #db: Connection

  constructor(db: Connection) {
    this.#db = db
  }

  findById(id: number): RecordingRow | null {
    return this.#select('WHERE id = ?', [id]).first() ?? null
  }

  /** Lists running and planned recordings, without the planned ones of deleted playlists. */
  listActive(): Rows<RecordingRow> {
    return this.#select(
      `WHERE status = 'running' OR (status = 'pending' AND ${ofPresentPlaylist}) ORDER BY scheduled_start_at`,
      [],
    )
  }

  listFailed(since: Date): Rows<RecordingRow> {
    return this.#select(
      `WHERE status = 'failed' AND finished_at >= ? AND ${ofPresentPlaylist} ORDER BY finished_at, id`,
      [since],
    )
  }

  /** Lists recordings that were given up although their end is still to come, as happens when the clock was ahead. */
  listMissedAhead(now: Date): Rows<RecordingRow> {
    return this.#select(
      `WHERE scheduled_end_at > ? AND error_message IN ('missed_window', 'interrupted_partial', 'failure_interrupted')`,
      [now],
    )
  }

  /**
   * Lists all recordings but those of deleted playlists: first the running ones, then the planned ones, beginning with
   * the next, then those that have ended, beginning with the last that was on.
   */
  listAll(): Rows<RecordingRow> {
    return this.#select(
      `WHERE ${ofPresentPlaylist} ORDER BY CASE status WHEN 'running' THEN 0 WHEN 'pending' THEN 1 ELSE 2 END,
       CASE status WHEN 'pending' THEN scheduled_start_at END,
       coalesce(started_at, scheduled_start_at) DESC, created_at DESC, id DESC`,
      [],
    )
  }

  isPathReferenced(relativePath: string): boolean {
    return this.#db.values('SELECT 1 FROM recordings WHERE file_path = ? LIMIT 1', [relativePath]).length > 0
  }

  /** The highest id that a recording has ever had, even if it is deleted by now. */
  lastId(): number {
    const [row] = this.#db.values("SELECT seq FROM sqlite_sequence WHERE name = 'recordings'")
    return (row?.[0] as number | undefined) ?? 0
  }

  insertRecording(recording: NewRecording): number {
    return insertRow(this.#db, recordings, recording)
  }

  /** Ends a recording if its status is still `from`, and returns whether it was. Null for `code` keeps the old code. */
  transitionStatus(id: number, from: RecordingStatus, to: RecordingStatus, at: Date, code: string | null = null) {
    return this.#change('status = ?, finished_at = ?, error_message = coalesce(?, error_message)', [to, at, code], {
      id,
      status: from,
    })
  }

  /** Marks a recording as failed, and returns whether it did: one that has ended already stays as it is. */
  markFailed(id: number, code: string, at: Date): boolean {
    const { changes } = this.#db.run(
      `UPDATE recordings SET status = 'failed', finished_at = ?, error_message = ?
       WHERE id = ? AND status IN ('pending', 'running')`,
      [at, code, id],
    )
    return changes > 0
  }

  /** Marks a planned recording as running. Returns false if it was cancelled, or runs already. */
  markRunning(id: number, at: Date): boolean {
    const { changes } = this.#db.run(
      `UPDATE recordings SET status = 'running', started_at = ?
       WHERE id = ? AND status = 'pending' AND cancel_requested_at IS NULL`,
      [at, id],
    )
    return changes > 0
  }

  /** Gives an ended recording the status back that it had before. */
  resume(id: number) {
    this.#db.run(
      `UPDATE recordings SET status = iif(started_at IS NULL, 'pending', 'running'), finished_at = NULL, error_message = NULL
       WHERE id = ?`,
      [id],
    )
  }

  /**
   * Makes a running recording a planned one again, since by the clock it has begun too early. Its file stays, as the
   * clock may be wrong.
   */
  postpone(id: number): boolean {
    return this.#change('started_at = NULL, status = ?', ['pending'], { id, status: 'running' })
  }

  /** Moves all times of a recording that was started while the clock was wrong. */
  moveTimes(id: number, byMs: number) {
    const times = ['created_at', 'started_at', 'scheduled_start_at', 'scheduled_end_at', 'programme_end_at']
    const moved = [...times, 'effective_wake_at'].map((name) => `${name} = ${name} + ?1`)
    this.#db.run(`UPDATE recordings SET ${moved.join()} WHERE id = ?2`, [Math.round(byMs / 1000), id])
  }

  setCancelRequested(id: number, at: Date) {
    this.#db.run('UPDATE recordings SET cancel_requested_at = ? WHERE id = ?', [at, id])
  }

  setFilePath(id: number, relativePath: string) {
    this.#db.run('UPDATE recordings SET file_path = ? WHERE id = ?', [relativePath, id])
  }

  setFileSize(id: number, bytes: number) {
    this.#db.run('UPDATE recordings SET file_size_bytes = ? WHERE id = ?', [bytes, id])
  }

  setMostFileBytes(id: number, bytes: number) {
    this.#db.run('UPDATE recordings SET most_file_bytes = ? WHERE id = ?', [bytes, id])
  }

  markUsableMedia(id: number) {
    this.#db.run('UPDATE recordings SET usable_media = 1 WHERE id = ?', [id])
  }

  setChannelIfPending(id: number, channelId: number): boolean {
    return this.#change('channel_id = ?', [channelId], { id, status: 'pending' })
  }

  /** The ids of the playlist's recordings, each with the id of its channel. */
  listChannels(playlistId: number): [id: number, channelId: number][] {
    const listed = 'SELECT id, channel_id FROM recordings WHERE playlist_id = ? AND channel_id IS NOT NULL'
    return this.#db.values(listed, [playlistId]) as [number, number][]
  }

  /**
   * Keeps recordings with their channels after an import. `before` is what `listChannels` returned before the import,
   * `back` leads from the old id of each channel that had been missing to its present id. The recordings of a missing
   * channel forget its stream, since the provider may have given that to another channel.
   */
  followChannels(
    playlistId: number,
    playlistKind: PlaylistKind,
    before: readonly (readonly [id: number, channelId: number])[],
    back: ReadonlyMap<number, number>,
  ) {
    this.#db.runMany(
      'UPDATE recordings SET source_key = ? WHERE id = ? AND channel_id IS NULL AND source_key IS NOT NULL',
      before.map(([id, channelId]) => [`missing:${channelId}`, id]),
    )
    this.#db.runMany(
      'UPDATE recordings SET channel_id = ? WHERE playlist_id = ? AND source_key = ?',
      back.entries().map(([id, present]) => [present, playlistId, `missing:${id}`]),
    )
    const [kind, key] = playlistKind === 'xtream' ? ['xtream', 'xtream_stream_id'] : ['m3u', 'stream_url']
    this.#db.run(
      `UPDATE recordings SET source_kind = ?, source_key = c.${key} FROM channels c
       WHERE c.id = channel_id AND recordings.playlist_id = ? AND source_key <> c.${key}`,
      [kind, playlistId],
    )
  }

  /** Changes a recording's end or wake-up time to make room for the next or previous recording, or undoes that. */
  adjustNeighbour(id: number, { endAt, wakeAt }: { endAt?: Date; wakeAt?: Date }) {
    this.#db.run(
      `UPDATE recordings SET scheduled_end_at = coalesce(?, scheduled_end_at),
         effective_wake_at = coalesce(?, effective_wake_at), alarm_sync_pending = 1
       WHERE id = ? AND status IN ('pending', 'running')`,
      [endAt, wakeAt, id],
    )
  }

  /** Stores a new title and times, after the guide has changed or because another recording needs the connection. */
  reschedule(recording: RecordingTimes) {
    const { id, scheduledStartAt, scheduledEndAt, programmeEndAt, effectiveWakeAt, programTitleAtRecordTime } =
      recording
    this.#db.run(
      `UPDATE recordings SET scheduled_start_at = ?, scheduled_end_at = ?, programme_end_at = ?, effective_wake_at = ?,
         program_title_at_record_time = ?, alarm_sync_pending = 1 WHERE id = ? AND status IN ('pending', 'running')`,
      [scheduledStartAt, scheduledEndAt, programmeEndAt, effectiveWakeAt, programTitleAtRecordTime, id],
    )
  }

  clearAlarmSyncPending(id: number) {
    this.#db.run('UPDATE recordings SET alarm_sync_pending = 0 WHERE id = ?', [id])
  }

  /** Deletes an ended recording, and has its file deleted later. Returns false if there is no such recording. */
  deleteFinished(id: number): boolean {
    return this.#db.transaction(() => {
      const row = this.findById(id)
      if (!row || row.status === 'pending' || row.status === 'running') return false
      if (row.filePath !== null) this.enqueueFileDeletion(row.filePath)
      this.#db.run('DELETE FROM recordings WHERE id = ?', [id])
      return true
    })
  }

  enqueueFileDeletion(relativePath: string) {
    insertRow(this.#db, recordingFileDeletions, { relativePath }, 'INSERT OR IGNORE')
  }

  /** Lists the next files to delete. Files that couldn't be deleted before come last, and hold up no others. */
  nextFileDeletions(): Rows<RecordingFileDeletionRow> {
    return this.#db.select(
      recordingFileDeletions.columns,
      'FROM recording_file_deletions ORDER BY attempt_count, id LIMIT 50',
    )
  }

  deleteFileDeletion(id: number) {
    this.#db.run('DELETE FROM recording_file_deletions WHERE id = ?', [id])
  }

  bumpFileDeletionAttempt(id: number, at: Date) {
    this.#db.run(
      'UPDATE recording_file_deletions SET attempt_count = attempt_count + 1, last_attempt_at = ? WHERE id = ?',
      [at, id],
    )
  }

  #select(rest: string, values: readonly unknown[]): Rows<RecordingRow> {
    return this.#db.select(recordings.columns, `FROM recordings ${rest}`, values)
  }

  #change(assignments: string, values: unknown[], { id, status }: { id: number; status: RecordingStatus }): boolean {
    const { changes } = this.#db.run(`UPDATE recordings SET ${assignments} WHERE id = ? AND status = ?`, [
      ...values,
      id,
      status,
    ])
    return changes > 0
  }
}
