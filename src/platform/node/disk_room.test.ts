/*
 * Checks how `DiskRoom` and the database behave as a disk runs short, from pictures giving way to
 * writes being refused. Before a test starts, a small disk is mounted and the reserve filled; the
 * test then opens a database there, adds long rows and looks at what was refused, deleted or kept.
 * `home`, `room` and `free` are shared variables, and `openDatabase` reads the first two at the
 * time of its call.
 */
import { existsSync, mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { DiskFull } from '../../core/errors/disk_full.ts'
import { configureLogger } from '../../core/log/logger.ts'
import { insertChannels } from '../../database/fixture_rows.ts'
import { TableChanges, WritePlace } from '../../host/database/write_place.ts'
import { DiskRoom, neededToStart, pictureFolder } from './disk_room.ts'
import { mountSmallDisk } from './fixture_disk.ts'
import { openWorkerDatabase } from './local_database.ts'

const megabyte = 1024 * 1024

let disk: ReturnType<typeof mountSmallDisk>
let home: string
let room: DiskRoom
let free: () => number
beforeEach(async () => {
  configureLogger({ print: () => {} })
  disk = mountSmallDisk(100)
  home = disk?.folder ?? (await mkdtemp(join(tmpdir(), 'qorvane-room-')))
  // Without the right to mount a disk, a folder stands in for it. Tests that need real failures are skipped then.
  free = disk?.freeBytes ?? (() => 100 * megabyte - bytesIn(home))
  // With 100 MB free, an eighth would be 12.5 MB, so the cap of 12 MB decides the size of the
  // reserve.
  room = new DiskRoom(home, free)
  room.fillReserve()
})
afterEach(async () => {
  if (disk) disk.unmount()
  else await rm(home, { recursive: true })
})

function bytesIn(folder: string): number {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  return files.reduce((sum, { parentPath, name }) => sum + statSync(join(parentPath, name)).size, 0)
}

const openDatabase = () => openWorkerDatabase(join(home, 'test.sqlite'), new WritePlace(), new TableChanges(), room)
type Database = Awaited<ReturnType<typeof openDatabase>>

async function addPlaylist({ playlists }: Database) {
  const now = new Date()
  return playlists.insertPlaylist({ name: 'TV', kind: 'm3u_url', userAgent: '', createdAt: now, updatedAt: now })
}

/**
 * All batches share one transaction, so a failure in a late batch takes back the earlier ones too.
 * `count` has to be a multiple of 100: 150 would insert 200 rows.
 */
const addChannels = (database: Database, playlistId: number, count: number) =>
  database.transaction(({ connection }) => {
    // Rows of about 2 kB turn counts into sizes: 8000 channels take about 16 MB, and 100,000 about
    // 200 MB, twice the disk.
    const streamUrl = 'http://host/'.padEnd(2000, 'x')
    const channel = { playlistId, providerStreamId: 'x', name: 'One', streamUrl }
    for (let i = 0; i < count; i += 100) insertChannels(connection, Array<typeof channel>(100).fill(channel))
  })

test('a list that is too large for the disk stops in time, once pictures have given way', async () => {
  const pictures = pictureFolder(home)
  mkdirSync(pictures)
  writeFileSync(join(pictures, 'one'), Buffer.alloc(30 * megabyte))
  const database = await openDatabase()
  const id = await addPlaylist(database)
  await addChannels(database, id, 1000)
  expect(existsSync(pictures)).toBe(true)
  await addChannels(database, id, 8000)
  expect(existsSync(pictures)).toBe(false)

  await expect(addChannels(database, id, 100_000)).rejects.toThrow(DiskFull)
  expect(await database.channels.countChannels(id)).toBe(9000)
  // The same 24 MB as `keptForUser`, which isn't exported, so the two have to change together.
  expect(free()).toBeGreaterThan(24 * megabyte)
  await database.playlists.updatePlaylist(id, { name: 'Mine' })
  database.close()
})

test('a small disk sets a reserve aside too, which lasts for many starts once others have filled it', async ({
  skip,
}) => {
  const small = mountSmallDisk(50)
  if (!small) return skip('nobody may mount a small disk here')
  onTestFinished(() => small.unmount())
  home = small.folder
  room = new DiskRoom(home)
  // The first round finds nearly 50 MB free and sets aside 6 MB: an eighth, rounded down to half
  // megabytes. On the full disk, `makeRoom` then cuts 2 × 1/8 MB at a time. `fillReserve` can't
  // win that back, since an eighth of what remains is less than the reserve already holds.
  for (let start = 0; start < 20; start++) {
    room.makeRoom(neededToStart)
    const database = await openDatabase()
    await addPlaylist(database)
    database.close()
    room.fillReserve()
    small.fill()
  }
})

test('on a disk that others have filled, the database opens and deletes', async ({ skip }) => {
  if (!disk) return skip('nobody may mount a small disk here')
  let database = await openDatabase()
  const id = await addPlaylist(database)
  await addChannels(database, id, 3000)
  database.close()
  disk.fill()
  database = await openDatabase()
  // Takes up whatever room the reopening has set free, so that the next write meets a full disk.
  disk.fill()
  await expect(addChannels(database, id, 100)).rejects.toThrow(DiskFull)
  await database.playlists.softDelete(id, new Date())
  expect(await database.playlists.findPlaylistRow(id)).toBe(null)
  // The deleted playlist can also be purged while the disk is full.
  await database.playlists.claimForPurge(new Date(Date.now() + 1000))
  while (await database.playlists.purgeStep(id));
  expect(await database.channels.countChannels(id)).toBe(0)
  database.close()
})
