import type { Connection } from './connection.ts'
import { insertRow, updateRow } from './row_writes.ts'
import {
  epgChannels,
  epgPrograms,
  epgSources,
  type EpgChannelRow,
  type EpgSourceRow,
  type NewEpgChannel,
  type NewEpgProgram,
} from './schema.ts'
import { omit, pick, type RecordOf, type Rows } from './table.ts'

export class EpgSourceDao {
  readonly #db: Connection

  constructor(db: Connection) {
    this.#db = db
  }

  selectSources(playlistId: number): Rows<EpgSourceRow> {
    return this.#db.select(epgSources.columns, 'FROM epg_sources WHERE playlist_id = ? ORDER BY sort_order, id', [
      playlistId,
    ])
  }

  /** Adds a guide source behind the playlist's other ones, and returns its id. */
  addSource(playlistId: number, url: string, displayName?: string | null): number {
    const last = this.#db.values('SELECT max(sort_order) FROM epg_sources WHERE playlist_id = ?', [playlistId])
    return insertRow(this.#db, epgSources, {
      playlistId,
      url: url.trim(),
      displayName: displayName?.trim() || null,
      sortOrder: ((last[0]![0] as number | null) ?? -1) + 1,
      createdAt: new Date(),
    })
  }

  /** `ids` are the playlist's sources in their new order. */
  reorderSources(playlistId: number, ids: readonly number[]) {
    this.#db.runMany(
      'UPDATE epg_sources SET sort_order = ? WHERE id = ? AND playlist_id = ?',
      ids.map((id, index) => [index, id, playlistId]),
    )
  }

  setSourceEnabled(id: number, isEnabled: boolean) {
    if (!isEnabled) this.#outdateGuide(id)
    updateRow(this.#db, epgSources, id, { isEnabled })
  }

  deleteSource(id: number) {
    this.#outdateGuide(id)
    // The playlist may have brought this source's address itself, and the guide would still be fetched from there.
    this.#db.run(
      'UPDATE playlists SET epg_url = NULL WHERE (id, trim(epg_url)) IN (SELECT playlist_id, url FROM epg_sources WHERE id = ?)',
      [id],
    )
    this.#db.run('DELETE FROM epg_sources WHERE id = ?', [id])
  }

  /** Makes the next guide refresh delete the source's programmes, even if the guide brings nothing new. */
  #outdateGuide(id: number) {
    const ofSource = 'id = (SELECT playlist_id FROM epg_sources WHERE id = ?)'
    this.#db.run(`UPDATE playlists SET is_epg_outdated = 1 WHERE ${ofSource}`, [id])
  }

  /** Notes the end of a source's refresh. `lastError` is null if all went well. */
  markRefreshed(id: number, lastError: string | null) {
    updateRow(this.#db, epgSources, id, { lastRefreshedAt: new Date(), lastError })
  }
}

/** How many rows one statement deletes at most, so that other writes needn't wait long. */
const pruneBatchSize = 5000

/** Deletes some of the playlist's rows in guide revisions that readers don't use. Returns false once none are left. */
function pruneRevisions(db: Connection, table: 'epg_channels' | 'epg_programs', playlistId: number): boolean {
  const active = '(SELECT active_epg_revision FROM playlists WHERE id = ?)'
  const { changes } = db.run(
    `DELETE FROM ${table} WHERE id IN (
       SELECT id FROM ${table} WHERE playlist_id = ? AND revision < ${active}
       UNION ALL SELECT id FROM ${table} WHERE playlist_id = ? AND revision > ${active} LIMIT ?)`,
    [playlistId, playlistId, playlistId, playlistId, pruneBatchSize],
  )
  return changes > 0
}

export class EpgChannelDao {
  readonly #db: Connection

  constructor(db: Connection) {
    this.#db = db
  }

  /** The ids of the guide channels that the playlist's channels use. Nobody sees programmes of other guide channels. */
  selectWantedIds(playlistId: number): string[] {
    const ids = this.#db.values('SELECT DISTINCT provider_stream_id FROM channels WHERE playlist_id = ?', [playlistId])
    return ids.flat() as string[]
  }

  /** The guide channels of this revision that channels of the playlist use. */
  selectWanted(playlistId: number, revision: number, onlyWithCatchup: boolean): Rows<EpgChannelRow> {
    return this.#db.select(
      epgChannels.columns,
      `FROM epg_channels WHERE playlist_id = ? AND revision = ? AND EXISTS (
         SELECT 1 FROM channels c
         WHERE c.playlist_id = epg_channels.playlist_id AND c.provider_stream_id = epg_channels.provider_channel_id
           ${onlyWithCatchup ? 'AND c.tv_archive = 1' : ''})`,
      [playlistId, revision],
    )
  }

  /** Adds guide channels and returns their ids. */
  insertChannels(rows: readonly NewEpgChannel[]): number[] {
    return rows.map((row) => insertRow(this.#db, epgChannels, row))
  }

  updateChannel(id: number, changes: Partial<EpgChannelRow>) {
    updateRow(this.#db, epgChannels, id, changes)
  }

  /** Deletes some guide channels that readers don't use. To be called again until it returns false. */
  pruneOldRevisions(playlistId: number): boolean {
    return pruneRevisions(this.#db, 'epg_channels', playlistId)
  }
}

const channelProgrammeColumns = omit(epgPrograms, 'epgChannelId', 'revision', 'sourceId')
export type ChannelProgramme = RecordOf<typeof channelProgrammeColumns>

/** What a cell of the guide shows of a programme. The rest is read by the programme's id. */
const gridProgrammeColumns = pick(epgPrograms, 'id', 'providerChannelId', 'start', 'stop', 'title')
export type GridProgramme = RecordOf<typeof gridProgrammeColumns>

/** A programme to be stored. Its times may be in seconds, as in the database: making millions of dates takes long. */
export type NewProgramme = Omit<NewEpgProgram, 'start' | 'stop'> & { start: Date | number; stop: Date | number }

/** The new end of a stored programme. Its times are in seconds, as in the database. */
export interface ShortenedProgramme {
  epgChannelId: number
  providerChannelId: string
  start: number
  stop: number
}

export class EpgProgrammeDao {
  readonly #db: Connection

  constructor(db: Connection) {
    this.#db = db
  }

  /** The guide revision that readers use, or null once the playlist is gone. */
  selectActiveRevision(playlistId: number): number | null {
    const [row] = this.#db.values('SELECT active_epg_revision FROM playlists WHERE id = ?', [playlistId])
    return row ? (row[0] as number) : null
  }

  /** Adds programmes. A guide has millions, and `insertRows` would take a tenth longer than these fixed columns. */
  insertProgrammes(rows: readonly NewProgramme[]) {
    this.#db.runMany(
      `INSERT INTO epg_programs (playlist_id, epg_channel_id, provider_channel_id, start, stop, title, sub_title,
         description, "cast", rating, categories, revision, source_id) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      rows.map((row) => [
        row.playlistId,
        row.epgChannelId,
        row.providerChannelId,
        row.start,
        row.stop,
        row.title,
        row.subTitle,
        row.description,
        row.cast,
        row.rating,
        row.categories ?? [],
        row.revision ?? 0,
        row.sourceId,
      ]),
    )
  }

  /** Moves the programmes of a guide channel into a revision. They were held back until the guide named the channel. */
  moveToRevision(epgChannelId: number, revision: number) {
    this.#db.run('UPDATE epg_programs SET revision = ? WHERE epg_channel_id = ?', [revision, epgChannelId])
  }

  shortenProgrammes(playlistId: number, programmes: readonly ShortenedProgramme[]) {
    this.#db.runMany(
      `UPDATE epg_programs SET stop = ?
       WHERE playlist_id = ? AND provider_channel_id = ? AND start = ? AND +epg_channel_id = ?`,
      programmes.map((row) => [row.stop, playlistId, row.providerChannelId, row.start, row.epgChannelId]),
    )
  }

  /**
   * Lists the times of a channel's programmes that end between `since` and `until`, in their order and in seconds.
   * Programmes of sources that the user has removed or switched off are left out.
   */
  selectTimes(epgChannelId: number, since: Date, until: Date): { id: number; start: number; stop: number }[] {
    const times = this.#db.values(
      `SELECT id, start, stop FROM epg_programs WHERE epg_channel_id = ? AND stop > ? AND stop <= ?
         AND (source_id IS NULL OR source_id IN (SELECT id FROM epg_sources WHERE is_enabled = 1)) ORDER BY start, id`,
      [epgChannelId, since, until],
    ) as [number, number, number][]
    return times.map(([id, start, stop]) => ({ id, start, stop }))
  }

  /** Copies programmes to a guide channel of another revision. Each copy ends at the given `stop`. */
  copyProgrammes(programmes: readonly { id: number; stop: number }[], epgChannelId: number, revision: number) {
    this.#db.run(
      `INSERT INTO epg_programs (playlist_id, epg_channel_id, provider_channel_id, start, stop, title, sub_title,
         description, "cast", rating, categories, revision, source_id)
       SELECT o.playlist_id, ?, o.provider_channel_id, o.start, copy.value ->> 'stop', o.title, o.sub_title,
         o.description, o."cast", o.rating, o.categories, ?, o.source_id
       FROM json_each(?) copy JOIN epg_programs o ON o.id = copy.value ->> 'id'`,
      [epgChannelId, revision, programmes],
    )
  }

  /** Deletes some programmes that readers don't use. To be called again until it returns false. */
  pruneOldRevisions(playlistId: number): boolean {
    return pruneRevisions(this.#db, 'epg_programs', playlistId)
  }

  findProgrammeById(id: number): ChannelProgramme | null {
    return this.#db.select(channelProgrammeColumns, 'FROM epg_programs WHERE id = ?', [id]).first() ?? null
  }

  /** Lists a channel's programmes between two times. On the "+" in the query see `countChannelProgrammes`. */
  listChannelWindow(playlistId: number, providerChannelId: string, from: Date, until: Date): Rows<ChannelProgramme> {
    return this.#db.select(
      channelProgrammeColumns,
      `FROM epg_programs WHERE playlist_id = ? AND provider_channel_id = ? AND start < ? AND stop > ?
         AND +revision = (SELECT active_epg_revision FROM playlists WHERE id = ?) ORDER BY start`,
      [playlistId, providerChannelId, until, from, playlistId],
    )
  }

  /**
   * Lists the programmes of these channels between two times. Looking them up by channel takes a thousandth of the time
   * of reading all programmes of the playlist.
   */
  listGridWindow(playlistId: number, channelIds: readonly string[], from: Date, until: Date): Rows<GridProgramme> {
    return this.#db.select(
      gridProgrammeColumns,
      `FROM epg_programs WHERE playlist_id = ? AND provider_channel_id IN (SELECT value FROM json_each(?))
         AND start < ? AND stop > ? AND stop > start
         AND +revision = (SELECT active_epg_revision FROM playlists WHERE id = ?)
       ORDER BY provider_channel_id, start, id`,
      [playlistId, channelIds, until, from, playlistId],
    )
  }

  /** The last programme of the channel that starts before `time`. */
  findProgrammeBefore(playlistId: number, providerChannelId: string, time: Date): GridProgramme | null {
    const found = this.#db.select(
      gridProgrammeColumns,
      `FROM epg_programs WHERE playlist_id = ? AND provider_channel_id = ? AND start < ? AND stop > start
         AND +revision = (SELECT active_epg_revision FROM playlists WHERE id = ?) ORDER BY start DESC LIMIT 1`,
      [playlistId, providerChannelId, time, playlistId],
    )
    return found.first() ?? null
  }

  findProgrammeFrom(playlistId: number, providerChannelId: string, time: Date): GridProgramme | null {
    const found = this.#db.select(
      gridProgrammeColumns,
      `FROM epg_programs WHERE playlist_id = ? AND provider_channel_id = ? AND start >= ? AND stop > start
         AND +revision = (SELECT active_epg_revision FROM playlists WHERE id = ?) ORDER BY start LIMIT 1`,
      [playlistId, providerChannelId, time, playlistId],
    )
    return found.first() ?? null
  }

  /** The ids of guide channels that channels of the playlist use, and that have a programme between the two times. */
  selectChannelsWithProgrammes(playlistId: number, from: Date, until: Date): string[] {
    const ids = this.#db.values(
      `SELECT DISTINCT c.provider_stream_id FROM channels c WHERE c.playlist_id = ? AND EXISTS (
         SELECT 1 FROM epg_programs e
         WHERE e.playlist_id = c.playlist_id AND e.provider_channel_id = c.provider_stream_id
           AND e.start < ? AND e.stop > ? AND e.stop > e.start
           AND +e.revision = (SELECT active_epg_revision FROM playlists WHERE id = ?))`,
      [playlistId, until, from, playlistId],
    )
    return ids.flat() as string[]
  }

  /**
   * When the guide's first programme starts and its last one before `farthest` ends, in seconds. Programmes that start
   * more than a day before the last one don't count for the end: if one of them had a wrong end, it could stretch the
   * guide by weeks.
   */
  findGuideSpan(playlistId: number, farthest: Date): { start: number; end: number } | null {
    const edge = (order: 'ASC' | 'DESC') =>
      `(SELECT e.id FROM epg_programs e
        WHERE e.playlist_id = ?1 AND e.provider_channel_id = c.id AND e.start < ?2 AND e.stop > e.start
          AND +e.revision = (SELECT active_epg_revision FROM playlists WHERE id = ?1) ORDER BY e.start ${order} LIMIT 1)`
    const [row] = this.#db.values(
      `WITH c AS (SELECT DISTINCT provider_stream_id AS id FROM channels WHERE playlist_id = ?1),
         last AS MATERIALIZED (SELECT p.start, p.stop FROM c JOIN epg_programs p ON p.id = ${edge('DESC')})
       SELECT (SELECT min(p.start) FROM c JOIN epg_programs p ON p.id = ${edge('ASC')}),
         (SELECT max(stop) FROM last WHERE start >= (SELECT max(start) FROM last) - 86400)`,
      [playlistId, farthest],
    )
    const [start, end] = row as [number | null, number | null]
    return start === null || end === null ? null : { start, end }
  }

  /** Counts the programmes of the guide that readers use. */
  countProgrammes(playlistId: number): number {
    const [row] = this.#db.values(
      `SELECT count(*) FROM epg_programs
       WHERE playlist_id = ? AND revision = (SELECT active_epg_revision FROM playlists WHERE id = ?)`,
      [playlistId, playlistId],
    )
    return row![0] as number
  }

  /**
   * Counts a channel's programmes in the guide that readers use. The "+" keeps SQLite from using the index of
   * revisions, by which it would read the programmes of all channels.
   */
  countChannelProgrammes(playlistId: number, providerChannelId: string): number {
    const [row] = this.#db.values(
      `SELECT count(*) FROM epg_programs
       WHERE playlist_id = ? AND provider_channel_id = ?
         AND +revision = (SELECT active_epg_revision FROM playlists WHERE id = ?)`,
      [playlistId, providerChannelId, playlistId],
    )
    return row![0] as number
  }

  /** Counts the playlist's channels that have programmes. On the "+" in the query see `countChannelProgrammes`. */
  countMatchedChannels(playlistId: number): number {
    const [row] = this.#db.values(
      `SELECT count(*) FROM channels c WHERE c.playlist_id = ? AND EXISTS (
         SELECT 1 FROM epg_programs e
         WHERE e.playlist_id = c.playlist_id AND e.provider_channel_id = c.provider_stream_id
           AND +e.revision = (SELECT active_epg_revision FROM playlists WHERE id = ?))`,
      [playlistId, playlistId],
    )
    return row![0] as number
  }
}
