import { compileAdultCategoryPattern, isAdultCategory } from './category_filters.ts'
import type { Connection } from './connection.ts'
import { noteCopiesIn } from './copies.ts'
import type { CategoryKind } from './records.ts'

/**
 * Runs `noteTitlesAmongAdults` for all playlists if this database was last judged by other rules for adult names.
 * `rules` is a checksum of the present ones, a signed number of 32 bits. It is kept in the database itself, since an
 * older file or one from another device may take this file's place.
 */
export function judgeByRules(db: Connection, rules: number) {
  if (db.values('PRAGMA application_id')[0]![0] === rules) return
  for (const [id] of db.values('SELECT id FROM playlists')) noteTitlesAmongAdults(db, id as number)
  db.exec(`PRAGMA application_id = ${rules}`)
}

const tables = [
  ['vod', 'movies'],
  ['series', 'series'],
] as const

/**
 * Marks rows outside the playlist's adult categories whose title has a copy in one of them. While the adult lock is on,
 * lists leave these rows out. To be called whenever categories, their titles or the adult pattern have changed.
 */
export function noteTitlesAmongAdults(db: Connection, playlistId: number, changed?: CategoryKind) {
  const [own] = db.values('SELECT adult_regex FROM playlists WHERE id = ?', [playlistId]) as [string | null][]
  const pattern = compileAdultCategoryPattern(own?.[0])
  for (const [kind, table] of tables) {
    if (changed && changed !== kind) continue
    const named = "SELECT id, name FROM categories WHERE playlist_id = ? AND kind = ? AND trim(name) <> ''"
    const categories = db.values(named, [playlistId, kind]) as [number, string][]
    const adult = categories.filter(([, name]) => isAdultCategory(pattern, name)).map(([id]) => id)
    noteCopiesIn(db, table, playlistId, adult)
  }
}
