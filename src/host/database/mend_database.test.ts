/*
 * Damages real database files in several ways and checks what `mendDatabase` brings back. The
 * tests build a library with `makeDatabase`, spoil its bytes or just leave a damage mark, mend it,
 * and compare what `readBack` finds with `all`. Page numbers have to be looked up while the
 * database can still be read, and it is closed before its bytes change. The tests share `home` and
 * `path`, which are set anew before each of them.
 */
import { closeSync, copyFileSync, existsSync, openSync, readdirSync, renameSync, writeSync } from 'node:fs'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { seedChannels, seedTitles } from '../../../tools/seed.ts'
import { configureLogger } from '../../core/log/logger.ts'
import { AccessObjects } from '../../database/access_objects.ts'
import { allTables } from '../../database/schema.ts'
import { DiskRoom } from '../../platform/node/disk_room.ts'
import { mountSmallDisk } from '../../platform/node/fixture_disk.ts'
import { damageMark, openConnection } from '../../platform/node/open_database.ts'
import type { SqliteConnection } from '../../platform/node/sqlite.ts'
import { PreferencesFile } from '../preferences.ts'
import { findTables, withTable } from './lost_schema.ts'
import { mendDatabase } from './mend_database.ts'

configureLogger({ print: () => {} })

let home: string
let path: string
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'qorvane-damage-'))
  path = join(home, 'documents', 'qorvane.sqlite')
})
afterEach(() => rm(home, { recursive: true, force: true }))

const count = 5000
/**
 * This and `mend` read `home` and `path` at each call, so a test that points these to another disk
 * takes both along.
 */
const preferences = () => new PreferencesFile(join(home, 'preferences.json'))
const mend = () => mendDatabase(home, path, new DiskRoom(home), preferences())

/** Makes a database that holds an account with favourites, positions and recordings. */
async function makeDatabase() {
  await mkdir(join(home, 'documents', 'recordings'), { recursive: true })
  const db = await openConnection(path, 'write')
  seedTitles(db, seedChannels(db, count), count, 10)
  // The slash in the password stands as %2F in the stream addresses, since a bare one would split
  // it into two segments of the path. When the playlist is lost, `loginIn` has to get "a/b" back
  // from there. Each id that 10 divides is a favourite, which makes 500 of 5000.
  db.exec(`
    UPDATE playlists SET kind = 'xtream', host = 'http://tv.test:8080', username = 'me', password = 'a/b';
    UPDATE channels SET xtream_stream_id = id, stream_url = 'http://tv.test:8080/live/me/a%2Fb/' || id || '.ts';
    UPDATE channels SET is_favorite = 1 WHERE id % 10 = 0;
    INSERT INTO watch_progress (playlist_id, kind, content_id, provider_id, position_ms, duration_ms, last_watched_at)
      SELECT playlist_id, 'movie', id, id, 1, 2, 3 FROM movies WHERE id <= 1000;
    INSERT INTO recordings (playlist_id, channel_name_at_record_time, status, file_path, scheduled_start_at, scheduled_end_at)
      VALUES (1, 'News', 'completed', 'recordings/1.ts', 1, 2)`)
  await writeFile(join(home, 'documents', 'recordings', '1.ts'), 'film')
  return db
}

/** The numbers of a table's or index's leaf pages, which hold its rows. */
const pagesOf = (db: SqliteConnection, name: string) =>
  db.values("SELECT pageno FROM dbstat WHERE name = ? AND pagetype = 'leaf' ORDER BY path", [name]).flat() as number[]

/**
 * Overwrites the same stretch of each page. With `from` 1000, page 3 is damaged from byte 2 * 4096
 * + 1000 = 9192 on.
 */
function overwrite(pages: readonly number[], from = 0, bytes = 4096) {
  const file = openSync(path, 'r+')
  for (const page of pages) writeSync(file, Buffer.alloc(bytes, 0xa7), 0, bytes, (page - 1) * 4096 + from)
  closeSync(file)
}

/** What users can't get back from their provider, and how many channels there are. */
async function readBack() {
  const db = await openConnection(path, 'write')
  onTestFinished(() => db.close())
  expect([db.values('PRAGMA integrity_check'), db.values('PRAGMA foreign_key_check')]).toEqual([[['ok']], []])
  // Reads all rows of all tables, so that a value the program can't read fails the test here, even
  // if the file's structure is sound.
  for (const { name } of allTables) db.values(`SELECT * FROM ${name}`)
  const number = (sql: string) => db.values(`SELECT count(*) FROM ${sql}`)[0]![0] as number
  const [playlist] = new AccessObjects(db).playlists.selectLivePlaylists().all()
  return {
    db,
    login: playlist && [playlist.kind, playlist.host, playlist.username, playlist.password].join(' '),
    channels: number('channels'),
    favorites: number('channels WHERE is_favorite'),
    positions: number('watch_progress'),
    recordings: number("recordings WHERE file_path = 'recordings/1.ts' AND status = 'completed'"),
  }
}

const all = {
  login: 'xtream http://tv.test:8080 me a/b',
  channels: count,
  favorites: count / 10,
  positions: 1000,
  recordings: 1,
}

test.each<{
  what: string
  pages: (db: SqliteConnection) => number[]
  /** The bytes of each page that are damaged. By default all of them are. */
  part?: [from: number, bytes: number]
  /**
   * The least that must be left of what the damage touches. Whatever isn't named here has to come
   * back in full.
   */
  lost?: Partial<typeof all>
}>([
  { what: 'an index', pages: (db) => pagesOf(db, 'idx_channels_pl_name') },
  { what: 'the first page', pages: () => [1] },
  { what: 'the list of tables', pages: (db) => pagesOf(db, 'sqlite_schema').slice(-1) },
  { what: 'the playlists', pages: (db) => pagesOf(db, 'playlists') },
  { what: 'the recordings', pages: (db) => pagesOf(db, 'recordings') },
  {
    what: 'some channels in the middle, and the last positions',
    // The pages are in the order of the ids, so these two hold neighbouring channels. Up to 100 of
    // them may go, and 100 in a row include 10 favourites: at least 4900 channels and 490
    // favourites must stay.
    pages: (db) => [...pagesOf(db, 'channels').slice(50, 52), pagesOf(db, 'watch_progress').at(-1)!],
    lost: { channels: count - 100, favorites: count / 10 - 10, positions: 800 },
  },
  {
    what: 'a part of some channels, which then seem to be the last ones',
    // Only bytes 1000 to 1999 are overwritten, so the head of each page survives and SQLite may
    // read on with wrong ids instead of failing. For this, `carryOver` looks for the last id of a
    // range from both ends.
    pages: (db) => pagesOf(db, 'channels').slice(50, 52),
    part: [1000, 1000],
    lost: { channels: count - 100, favorites: count / 10 - 10 },
  },
])('damage in $what costs no more than what stood there', async ({ pages, part = [], lost = {} }) => {
  const db = await makeDatabase()
  const damaged = pages(db)
  db.close()
  overwrite(damaged, ...part)
  // Whoever reads damaged pages marks the database as damaged.
  const reading = openConnection(path, 'read').then((reader) => {
    onTestFinished(() => reader.close())
    for (const table of ['playlists', 'channels', 'watch_progress', 'recordings'])
      reader.values(`SELECT * FROM ${table}`)
    // Reading the tables whole doesn't touch this index, so without a query that is forced to use
    // it, damage there would go unnoticed.
    reader.values('SELECT name FROM channels INDEXED BY idx_channels_pl_name WHERE playlist_id = 1')
  })
  await expect(reading).rejects.toThrow(/malformed|not a database/)
  expect(existsSync(damageMark(path))).toBe(true)

  expect(await mend()).toBe(true)
  const { db: _, ...found } = await readBack()
  for (const [name, value] of Object.entries(found)) {
    const least = lost[name as keyof typeof all]
    if (least === undefined) expect([name, value]).toEqual([name, all[name as keyof typeof all]])
    else expect(value, name).toBeGreaterThanOrEqual(least as number)
  }
  // The first run has dealt with the mark, so there is nothing left to mend.
  expect(await mend()).toBe(false)
  expect(await preferences().readAll()).toEqual({ database_mended_v1: true })
})

test('mending goes on wherever it was interrupted, and keeps the last two damaged files with their logs', async () => {
  ;(await makeDatabase()).close()
  // The mark alone sets off mending. The database itself is whole in this test, so all 5000
  // channels have to survive each round.
  const mark = () => writeFile(damageMark(path), '')
  const kept = () => readdirSync(join(home, 'documents', 'damaged'))
  await mark()
  // A new file that was never finished must not be taken for the mended one: it is begun again.
  await writeFile(`${path}.new`, 'half a database')
  await mend()
  expect((await readBack()).channels).toBe(count)

  // As if mending had been interrupted: the old file was moved away, but not yet its log, and the new file still has
  // its temporary name.
  renameSync(path, `${path}.mended`)
  await writeFile(`${path}-wal`, 'an old log')
  // The copy was already complete, so this run only puts the files in their places and doesn't
  // report another mending.
  expect(await mend()).toBe(false)
  expect((await readBack()).channels).toBe(count)
  expect(kept().filter((name) => name.endsWith('-wal'))).toHaveLength(1)

  // Three more rounds are one more than the number of damaged files that are kept, so the older
  // ones have to go.
  for (let month = 0; month < 3; month++) {
    await mark()
    await mend()
  }
  expect(kept().filter((name) => name.endsWith('.sqlite'))).toHaveLength(2)
  expect((await readBack()).channels).toBe(count)
})

test('nothing more is lost when somebody pulls the plug while a lost first page is being replaced', async () => {
  ;(await makeDatabase()).close()
  overwrite([1])
  // `withTable` puts the damaged first page back when its action ends, so the file is copied
  // during the action, as a killed program would leave it. Each copy replaces the one before. The
  // last has a first page that names a single table, and only its version, `standInVersion`, tells
  // `carryOver` to search for the others.
  for (const table of findTables(path)) withTable(path, table, () => copyFileSync(path, `${path}.killed`))
  renameSync(`${path}.killed`, path)
  await writeFile(damageMark(path), '')
  await mend()
  const { db: _, ...found } = await readBack()
  expect(found).toEqual(all)
})

test('on a full disk what the user has made comes along, and the rest with the next refresh', async ({ skip }) => {
  const disk = mountSmallDisk(60)
  if (!disk) return skip('nobody may mount a small disk here')
  onTestFinished(() => disk.unmount())
  home = join(disk.folder, 'home')
  path = join(home, 'documents', 'qorvane.sqlite')
  ;(await makeDatabase()).close()
  disk.fill(2 * 1024 * 1024)
  await writeFile(damageMark(path), '')
  await mend()
  const { db: _, ...found } = await readBack()
  // Of the channels only those with a mark of the user are copied, here the 500 favourites. The
  // playlist, the positions and the recording come along whole, since no refresh would bring them
  // back.
  expect(found).toEqual({ ...all, channels: all.favorites })
})

test.each([true, false])('channels whose categories are lost stay locked if adult ones are: %s', async (isLocked) => {
  const db = await makeDatabase()
  const pages = pagesOf(db, 'categories')
  db.close()
  overwrite(pages)
  await preferences().write('parental.lock_enabled_v1', isLocked)
  await writeFile(damageMark(path), '')
  await mend()
  const { db: mended, channels } = await readBack()
  const isHidden = 'SELECT count(*) FROM channels JOIN categories c ON c.id = category_id WHERE c.is_hidden'
  expect([channels, mended.values(isHidden)]).toEqual([count, [[isLocked ? count : 0]]])
})
