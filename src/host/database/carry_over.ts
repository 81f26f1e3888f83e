import { isDamagedDatabase } from '../../core/errors/sqlite_errors.ts'
import { openSchema, schemaVersion } from '../../database/migrations.ts'
import { allTables, channels, epgChannels, epgPrograms, episodes, movies, series } from '../../database/schema.ts'
import type { Table, TableColumn } from '../../database/table.ts'
import { SqliteConnection } from '../../platform/node/sqlite.ts'
import { findTables, standInVersion, withTable } from './lost_schema.ts'
import { replaceLostRows, type RecordedFile } from './lost_rows.ts'

export interface CarryOptions {
  /**
   * The disk has no room for everything: only what the user has made himself is copied, and a refresh brings the rest.
   */
  isScarce: boolean
  /** The adult lock is on: what may belong to an adult category stays locked. */
  isLocked: boolean
  recordings: readonly RecordedFile[]
}

/** Copies what can still be read of a damaged database into a new file. Returns whether anything was lost. */
export function carryOver(damaged: string, path: string, options: CarryOptions): boolean {
  const db = new SqliteConnection(path)
  try {
    // Safe writing isn't needed: nobody else has the file yet, and an unfinished one is begun again.
    db.exec(
      'PRAGMA auto_vacuum = INCREMENTAL; PRAGMA journal_mode = MEMORY; PRAGMA synchronous = OFF; PRAGMA cache_size = -32000',
    )
    openSchema(db)
    // Unique indexes are needed from the beginning. The others take less time when they are made at the end.
    const names = "SELECT name FROM sqlite_schema WHERE type = 'index' AND sql NOT LIKE 'CREATE UNIQUE%'"
    for (const name of db.values(names).flat()) db.exec(`DROP INDEX ${name as string}`)
    db.exec('PRAGMA foreign_keys = OFF')

    const copy = new Copy(db, options.isScarce)
    const version = copy.run(damaged)
    if (copy.hasLost) replaceLostRows(db, options.recordings, options.isLocked)
    // Sets an older version, so that `openSchema` runs an upgrade, which also makes the missing indexes.
    db.exec(`PRAGMA user_version = ${version === schemaVersion ? schemaVersion - 1 : version}`)
    openSchema(db)
    return copy.hasLost
  } finally {
    db.close()
  }
}

/** SQLite's own table, which holds the last id that each table has given out. */
const sequences = 'sqlite_sequence'
/** How long the unreadable parts of one table are searched. By then all larger pieces are copied. */
const patienceMs = 20_000

class Copy {
  readonly #db: SqliteConnection
  readonly #isScarce: boolean
  hasLost: boolean

  constructor(db: SqliteConnection, isScarce: boolean) {
    this.#db = db
    this.#isScarce = isScarce
    this.hasLost = isScarce
  }

  /** Copies all tables, and returns the version of the old schema. */
  run(damaged: string): number {
    try {
      const version = this.#attached(damaged, () => this.#copyListedTables())
      if (version !== standInVersion) return version
    } catch (error) {
      if (!isDamagedDatabase(error)) throw error
    }
    const found = findTables(damaged)
    for (const table of allTables) {
      const old = found.find(({ name }) => name === table.name)
      if (old) withTable(damaged, old, () => this.#attached(damaged, () => this.#copyTable(table)))
      else this.hasLost = true
    }
    return schemaVersion
  }

  #copyListedTables(): number {
    const version = this.#db.values('PRAGMA old.user_version')[0]![0] as number
    if (version === standInVersion) return version
    const names = new Set(this.#db.values('SELECT name FROM old.sqlite_schema').flat())
    for (const table of allTables) if (names.has(table.name)) this.#copyTable(table)
    if (names.has(sequences)) this.#copySequences()
    return version
  }

  #attached<T>(damaged: string, action: () => T): T {
    this.#db.run('ATTACH ? AS old', [damaged])
    try {
      return action()
    } finally {
      this.#db.exec('DETACH old')
    }
  }

  #copyTable({ name: table, columns: all }: Table) {
    const own = this.#isScarce ? ownRows(table) : 'true'
    if (!own) return
    const old = this.#db.values("SELECT name FROM pragma_table_info(?, 'old')", [table]).flat()
    const columns = Object.values(all).filter(({ name }) => old.includes(name))
    const names = columns.map(({ name }) => `"${name}"`).join()
    const wanted = [own, ...columns.map(isPossible)].join(' AND ')
    const copy = `INSERT OR IGNORE INTO main.${table} (${names}) SELECT ${names} FROM old.${table}`
    if (this.#isReadable(() => this.#db.run(`${copy} WHERE ${wanted}`))) return

    // A table that can't be read whole is copied in pieces. Each piece that can't be read is halved, and large ones
    // come first.
    const ranges: [first: number, last: number][] = [[0, this.#lastRowId(table)]]
    const inRange = 'rowid BETWEEN ?1 AND ?2'
    // A damaged id ends SQLite's search for more ids, without an error. So the last id is looked for from the start
    // (`+rowid`) and from the end: different answers mean that some rows were missed.
    const lastIds = ['+rowid', 'rowid'].map((id) => `(SELECT max(${id}) FROM old.${table} WHERE ${inRange})`)
    const startedAt = performance.now()
    for (const range of ranges) {
      const [first, last] = range
      const copyRange = () => {
        this.#db.run(`${copy} WHERE ${inRange} AND ${wanted}`, range)
        return this.#db.values(`SELECT ${lastIds.join(' IS ')}`, range)[0]![0] === 1
      }
      if (this.#isReadable(copyRange) || first === last) continue
      if (performance.now() - startedAt > patienceMs) return
      const middle = Math.floor((first + last) / 2)
      ranges.push([first, middle], [middle + 1, last])
    }
  }

  #isReadable(read: () => unknown): boolean {
    try {
      if (read() !== false) return true
    } catch (error) {
      const { errcode } = error as { errcode?: number }
      if (!isDamagedDatabase(error) && !unreadable.has(errcode)) throw error
    }
    this.hasLost = true
    return false
  }

  #lastRowId(table: string): number {
    let last = 0
    const read = (ids: string) =>
      this.#isReadable(() => {
        const possible = `typeof(id) = 'integer' AND +id BETWEEN 0 AND ${largest}`
        const rows = this.#db.database.prepare(`SELECT id FROM (${ids}) WHERE ${possible}`).iterate()
        try {
          for (const { id } of rows) last = Math.max(last, Number(id))
        } finally {
          // Closes the query, even if it has failed midway: an open query would keep the old file attached.
          rows.return?.()
        }
      })
    const hasSequences = this.#db.values('SELECT 1 FROM old.sqlite_schema WHERE name = ?', [sequences]).length > 0
    if (hasSequences) read(`SELECT seq AS id FROM old.${sequences} WHERE name = '${table}'`)
    if (last === 0) read(`SELECT max(rowid) AS id FROM old.${table}`)
    // The end of the table is lost, so its ids are read from the start, as far as that goes.
    if (last === 0) read(`SELECT rowid AS id FROM old.${table}`)
    return last
  }

  /** Copies the last id of each table, so that the new database gives none of them a second time. */
  #copySequences() {
    const isOurs = `name IN (${allTables.map(({ name }) => `'${name}'`).join()}) AND seq BETWEEN 0 AND ${largest}`
    this.#isReadable(() =>
      this.#db.transaction(() => {
        this.#db.exec(`DELETE FROM main.${sequences}`)
        this.#db.exec(`INSERT INTO main.${sequences} SELECT name, seq FROM old.${sequences} WHERE ${isOurs}`)
      }),
    )
  }
}

/** SQLite's codes for values of an impossible length, and for pages that the disk can't read. */
const unreadable = new Set<number | undefined>([7, 18, 266, 522, 8202, 8458])

const largest = Number.MAX_SAFE_INTEGER

/**
 * The condition that a column's value is possible. Damage can leave a value of the wrong kind, and a single one keeps
 * the program from reading the whole list that it is in.
 */
function isPossible({ name, kind }: TableColumn<unknown>): string {
  const isText = kind === 'text' || kind === 'headerMap' || kind === 'textList'
  return isText
    ? `typeof("${name}") IN ('text', 'null')`
    : `("${name}" IS NULL OR +"${name}" BETWEEN -${largest} AND ${largest})`
}

const marks = ['is_favorite', 'is_hidden', 'custom_name', 'custom_number', 'last_watched_at']

/** The condition for rows that no provider has, such as favourites. Null where a refresh brings all rows back. */
function ownRows(name: string): string | null {
  if ([episodes, epgChannels, epgPrograms].some((table) => table.name === name)) return null
  const marked = [channels, movies, series].find((table) => table.name === name)
  if (!marked) return 'true'
  const columns = Object.values(marked.columns).map((column) => column.name)
  return `(${marks.flatMap((mark) => (columns.includes(mark) ? `nullif(${mark}, 0) IS NOT NULL` : [])).join(' OR ')})`
}
