import { closeSync, fstatSync, openSync, readSync, rmSync, writeSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'

/** SQLite's default size of a page, which all our files have. */
const pageBytes = 4096
/** How much of the file is searched. Its list of tables is among the first pages that a file gets. */
const searchedBytes = 64 * 1024 * 1024

interface FoundTable {
  name: string
  /** The number of the table's first page. */
  root: number
  sql: string
}

/**
 * Finds the tables of a file that SQLite can't read, since its first page or its list of tables is damaged. Searches
 * the file's bytes for their definitions. Each stands there as "table", twice the name, the page, and the SQL.
 */
export function findTables(path: string): FoundTable[] {
  const file = openSync(path, 'r')
  try {
    const bytes = Buffer.alloc(Math.min(searchedBytes, fstatSync(file).size))
    readSync(file, bytes, 0, bytes.length, 0)
    const found = new Map<string, FoundTable>()
    const entries = bytes
      .toString('latin1')
      .matchAll(/table(?!sqlite_)([a-z_]{1,40})\1([^]{1,4}?)(CREATE TABLE "?\1"? ?\()/g)
    for (const { 1: name = '', 2: root = '', 3: start = '', 0: entry, index } of entries) {
      const from = index + entry.length - start.length
      const sql = definitionAt(bytes, from)
      if (sql && isWhole(sql))
        found.set(name, { name, root: Buffer.from(root, 'latin1').readUIntBE(0, root.length), sql })
    }
    return [...found.values()]
  } finally {
    closeSync(file)
  }
}

function isWhole(sql: string): boolean {
  using db = new DatabaseSync(':memory:')
  try {
    db.exec(sql)
    return true
  } catch {
    return false // the definition is damaged, and there may be an older copy
  }
}

/** Reads a table's definition: the SQL up to the bracket that closes the list of columns. */
function definitionAt(bytes: Buffer, from: number): string | null {
  let open = 0
  for (let at = from; at < from + pageBytes && at < bytes.length; at++) {
    if (bytes[at] === 0x28) open++
    if (bytes[at] === 0x29 && --open === 0) return bytes.toString('utf8', from, at + 1)
  }
  return null
}

/**
 * The schema version in a first page from `withTable`. It stays in the file if the program is killed meanwhile, and
 * tells that the page names only one of the tables.
 */
export const standInVersion = -1

/** Runs the action while the file has a first page that knows this table alone. */
export function withTable(path: string, table: FoundTable, action: () => void) {
  const file = openSync(path, 'r+')
  const before = Buffer.alloc(pageBytes)
  readSync(file, before, 0, pageBytes, 0)
  try {
    const page = firstPage(`${path}.page`, table)
    page.writeUInt32BE(Math.floor(fstatSync(file).size / pageBytes), 28)
    writeSync(file, page, 0, pageBytes, 0)
    action()
  } finally {
    writeSync(file, before, 0, pageBytes, 0)
    closeSync(file)
  }
}

/** Makes a first page that knows this table. SQLite itself writes it, into a small file. */
function firstPage(path: string, { name, root, sql }: FoundTable): Buffer {
  rmSync(path, { force: true })
  const db = new DatabaseSync(path, { defensive: false })
  db.exec(`PRAGMA user_version = ${standInVersion}; ${sql}; PRAGMA writable_schema = ON`)
  db.exec(`UPDATE sqlite_schema SET rootpage = ${root} WHERE name = '${name}'`)
  db.close()
  const file = openSync(path, 'r')
  const page = Buffer.alloc(pageBytes)
  readSync(file, page, 0, pageBytes, 0)
  closeSync(file)
  rmSync(path)
  return page
}
