import { isDamagedDatabase } from '../../core/errors/sqlite_errors.ts'
import { openSchema, schemaVersion } from '../../database/migrations.ts'
import { allTables, channels, epgChannels, epgPrograms, episodes, movies, series } from '../../database/schema.ts'
import { SqliteConnection } from '../../platform/node/sqlite.ts'
import { findTables, withTable } from './lost_schema.ts'
import { replaceLostRows, type RecordedFile } from './lost_rows.ts'

export interface CarryOptions {
  /** The disk has too little room for all: only what the user has made himself comes along, the rest with a refresh. */
  isScarce: boolean
  /** What may belong to an adult category stays locked. */
  isLocked: boolean
  recordings: readonly RecordedFile[]
}

/** Copies what can still be read of a damaged database into a new file. Gives whether anything was lost. */
export function carryOver(damaged: string, path: string, options: CarryOptions): boolean {
  const db = new SqliteConnection(path)
  try {
    // Nobody else has the file yet, and one that isn't finished is begun again.
    db.exec(
      'PRAGMA auto_vacuum = INCREMENTAL; PRAGMA journal_mode = MEMORY; PRAGMA synchronous = OFF; PRAGMA cache_size = -32000',
    )
    openSchema(db)
    // Those that keep rows apart are needed from the beginning; the others are quicker made in the end.
    const names = "SELECT name FROM sqlite_schema WHERE type = 'index' AND sql NOT LIKE 'CREATE UNIQUE%'"
    for (const name of db.values(names).flat()) db.exec(`DROP INDEX ${name as string}`)
    db.exec('PRAGMA foreign_keys = OFF')

    const copy = new Copy(db, options.isScarce)
    const version = copy.run(damaged)
    if (copy.hasLost) replaceLostRows(db, options.recordings, options.isLocked)
    // An upgrade, if only from the version before, completes the schema.
    db.exec(`PRAGMA user_version = ${version === schemaVersion ? schemaVersion - 1 : version}`)
    openSchema(db)
    return copy.hasLost
  } finally {
    db.close()
  }
}

/** Beyond it, what is left of a table is hardly worth the time. */
const mostFailures = 100_000

class Copy {
  readonly #db: SqliteConnection
  readonly #isScarce: boolean
  hasLost: boolean

  constructor(db: SqliteConnection, isScarce: boolean) {
    this.#db = db
    this.#isScarce = isScarce
    this.hasLost = isScarce
  }

  /** Gives the version of the old schema. */
  run(damaged: string): number {
    try {
      return this.#attached(damaged, () => {
        const names = new Set(this.#db.values('SELECT name FROM old.sqlite_schema').flat())
        for (const { name } of allTables) if (names.has(name)) this.#copyTable(name)
        this.#copySequences()
        return this.#db.values('PRAGMA old.user_version')[0]![0] as number
      })
    } catch (error) {
      if (!isDamagedDatabase(error)) throw error
    }
    const found = findTables(damaged).filter(({ name }) => allTables.some((table) => table.name === name))
    this.hasLost ||= found.length < allTables.length
    for (const table of found) {
      withTable(damaged, table, () => this.#attached(damaged, () => this.#copyTable(table.name)))
    }
    return schemaVersion
  }

  #attached<T>(damaged: string, action: () => T): T {
    this.#db.run('ATTACH ? AS old', [damaged])
    try {
      return action()
    } finally {
      this.#db.exec('DETACH old')
    }
  }

  #copyTable(table: string) {
    const wanted = this.#isScarce ? ownRows(table) : 'true'
    if (!wanted) return
    const [own, old] = ['main', 'old'].map((file) =>
      this.#db.values('SELECT name FROM pragma_table_info(?, ?)', [table, file]).flat(),
    )
    const columns = own!.filter((name) => old!.includes(name)).map((name) => `"${name as string}"`)
    const copy = `INSERT OR IGNORE INTO main.${table} (${columns.join()}) SELECT ${columns.join()} FROM old.${table}`
    if (this.#isReadable(() => this.#db.run(`${copy} WHERE ${wanted}`))) return

    // By halves, as far as whole pieces can be read: the large ones first.
    const ranges: [first: number, last: number][] = [[0, this.#lastRowId(table)]]
    let failures = 0
    for (const [first, last] of ranges) {
      const copyRange = () => this.#db.run(`${copy} WHERE rowid BETWEEN ? AND ? AND ${wanted}`, [first, last])
      if (this.#isReadable(copyRange) || first === last) continue
      if (++failures > mostFailures) return
      const middle = Math.floor((first + last) / 2)
      ranges.push([first, middle], [middle + 1, last])
    }
  }

  #isReadable(read: () => unknown): boolean {
    try {
      read()
      return true
    } catch (error) {
      if (!isDamagedDatabase(error)) throw error
      this.hasLost = true
      return false
    }
  }

  #lastRowId(table: string): number {
    let last = 0
    const read = (sql: string) =>
      this.#isReadable(() => {
        for (const { id } of this.#db.database.prepare(sql).iterate()) last = Math.max(last, Number(id))
      })
    read(`SELECT seq AS id FROM old.sqlite_sequence WHERE name = '${table}'`)
    read(`SELECT max(rowid) AS id FROM old.${table}`)
    // The end itself is lost: as far as they can be read in a row.
    if (last === 0) read(`SELECT rowid AS id FROM old.${table}`)
    return last
  }

  /** No id is used twice. */
  #copySequences() {
    const isOurs = `name IN (${allTables.map(({ name }) => `'${name}'`).join()})`
    this.#isReadable(() =>
      this.#db.transaction(() => {
        this.#db.exec('DELETE FROM main.sqlite_sequence')
        this.#db.exec(`INSERT INTO main.sqlite_sequence SELECT name, seq FROM old.sqlite_sequence WHERE ${isOurs}`)
      }),
    )
  }
}

const marks = ['is_favorite', 'is_hidden', 'custom_name', 'custom_number', 'last_watched_at']

/** Those of the table's rows that no provider has, as a condition; none where he has them all. */
function ownRows(name: string): string | null {
  if ([episodes, epgChannels, epgPrograms].some((table) => table.name === name)) return null
  const marked = [channels, movies, series].find((table) => table.name === name)
  if (!marked) return 'true'
  const columns = Object.values(marked.columns).map((column) => column.name)
  return `(${marks.flatMap((mark) => (columns.includes(mark) ? `nullif(${mark}, 0) IS NOT NULL` : [])).join(' OR ')})`
}
