import { serverOf } from '../../core/network/server_address.ts'
import { defaultUserAgent } from '../../core/network/request_headers.ts'
import { localIsoTime } from '../../core/text/clock.ts'
import type { Connection } from '../../database/connection.ts'
import { insertRow } from '../../database/row_writes.ts'
import { allTables, categories, playlists, recordings } from '../../database/schema.ts'

export interface RecordedFile {
  path: string
  bytes: number
  endedAt: Date
}

/**
 * Adds stand-ins for lost rows, as far as the remaining rows tell what these were. Without a stand-in, all rows that
 * refer to a lost row would go, too. And the next start would delete the files of lost recordings. What may have been
 * an adult category stays locked.
 */
export function replaceLostRows(db: Connection, files: readonly RecordedFile[], isLocked: boolean) {
  for (const file of files) replaceRecording(db, file)
  const playlistIds =
    'SELECT playlist_id FROM channels UNION SELECT playlist_id FROM movies UNION SELECT playlist_id FROM recordings'
  for (const id of db.values(`${playlistIds} EXCEPT SELECT id FROM playlists`).flat()) {
    replacePlaylist(db, id as number, isLocked)
  }
  if (isLocked) replaceCategories(db)
  for (const { name } of allTables) dropLostReferences(db, name)
  // Guides that seem never refreshed are fetched again.
  db.exec('UPDATE playlists SET epg_last_refreshed_at = NULL')
}

function replaceRecording(db: Connection, { path, bytes, endedAt }: RecordedFile) {
  const known = 'SELECT file_path FROM recordings UNION SELECT relative_path FROM recording_file_deletions'
  if (db.values(`SELECT 1 WHERE ? IN (${known})`, [path]).length > 0) return
  const [[playlistId]] = db.values('SELECT coalesce(min(id), 1) FROM playlists') as [[number]]
  insertRow(
    db,
    recordings,
    {
      id: Number(/\d+/.exec(path)![0]),
      playlistId,
      channelNameAtRecordTime: localIsoTime(endedAt).slice(0, 16).replace('T', ' '),
      status: 'completed',
      filePath: path,
      fileSizeBytes: bytes,
      usableMedia: true,
      scheduledStartAt: endedAt,
      scheduledEndAt: endedAt,
      startedAt: endedAt,
      finishedAt: endedAt,
    },
    'INSERT OR IGNORE',
  )
}

/**
 * Adds a stand-in for a lost playlist. An account's login stands in the addresses of its channels. The address of an
 * M3U list is lost: the user has to type it in again.
 */
function replacePlaylist(db: Connection, id: number, isLocked: boolean) {
  const [[address]] = db.values(
    `SELECT coalesce((SELECT stream_url FROM channels WHERE playlist_id = ?1 AND xtream_stream_id <> '' LIMIT 1),
       (SELECT stream_url FROM movies WHERE playlist_id = ?1 LIMIT 1), '')`,
    [id],
  ) as [[string]]
  const login = loginIn(address)
  const now = new Date()
  insertRow(db, playlists, {
    id,
    name: URL.parse(address)?.hostname ?? `TV ${id}`,
    kind: login ? 'xtream' : 'm3u_url',
    ...login,
    userAgent: defaultUserAgent,
    // The lost playlist may have had its own pattern for adult categories, so all of them count as adult.
    adultRegex: isLocked ? '.' : null,
    createdAt: now,
    updatedAt: now,
  })
}

function loginIn(address: string) {
  const [, username, password] = /\/(?:live|movie)\/([^/]+)\/([^/]+)\/[^/]+$/.exec(address) ?? []
  if (!username || !password) return null
  try {
    return { host: serverOf(address), username: decodeURIComponent(username), password: decodeURIComponent(password) }
  } catch {
    return null // the address only looks like one with a login
  }
}

/**
 * Adds stand-ins for lost categories, under a name that usually counts as adult. They are hidden, too, since a playlist
 * may have a pattern of its own for adult categories.
 */
function replaceCategories(db: Connection) {
  for (const [table, kind] of [
    ['channels', 'live'],
    ['movies', 'vod'],
    ['series', 'series'],
  ]) {
    const lost = `SELECT DISTINCT category_id, playlist_id FROM ${table}
      WHERE category_id IS NOT NULL AND category_id NOT IN (SELECT id FROM categories)`
    for (const [id, playlistId] of db.values(lost) as [number, number][]) {
      insertRow(db, categories, {
        id,
        playlistId,
        providerCategoryId: `lost ${id}`,
        name: '18+',
        kind: kind!,
        isHidden: true,
      })
    }
  }
}

/** Deletes or empties references to lost rows, as if these had been deleted. */
function dropLostReferences(db: Connection, table: string) {
  const keys = db.values('SELECT "table", "from", "to", on_delete FROM pragma_foreign_key_list(?)', [table])
  for (const [parent, column, id, onDelete] of keys as string[][]) {
    const action = onDelete === 'CASCADE' ? `DELETE FROM ${table}` : `UPDATE ${table} SET ${column} = NULL`
    db.exec(`${action} WHERE ${column} IS NOT NULL AND ${column} NOT IN (SELECT ${id} FROM ${parent})`)
  }
}
