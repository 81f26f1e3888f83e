import { statSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, onTestFinished, test } from 'vitest'
import { seedChannels } from '../../../tools/seed.ts'
import { configureLogger } from '../../core/log/logger.ts'
import { DiskRoom } from '../../platform/node/disk_room.ts'
import { openConnection } from '../../platform/node/open_database.ts'
import { shrinkOldFile } from './shrink_old_file.ts'
import { WritePlace } from './write_place.ts'

test('a file from an earlier version gives its empty room back, once nobody wants to write', async () => {
  configureLogger({ print: () => {} })
  const folder = await mkdtemp(join(tmpdir(), 'qorvane-shrink-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const path = join(folder, 'old.sqlite')
  new DatabaseSync(path).exec('PRAGMA journal_mode = WAL')
  const connection = await openConnection(path, 'write')
  onTestFinished(() => connection.close())
  seedChannels(connection, 20_000)
  connection.exec('DELETE FROM channels WHERE id > 100; PRAGMA wal_checkpoint(TRUNCATE)')
  const before = statSync(path).size

  const [place, room] = [new WritePlace(), new DiskRoom(folder)]
  const shrinking = shrinkOldFile(path, place, room)
  const writing = new AbortController()
  const hasWritten = place.hold(() => writing.abort(), writing.signal)
  await expect(shrinking).rejects.toThrow('aborted')
  await hasWritten
  expect(connection.values('PRAGMA auto_vacuum')).toEqual([[0]])

  await shrinkOldFile(path, place, room)
  expect(statSync(path).size).toBeLessThan(before / 5)
  expect(connection.values('SELECT count(*) FROM channels')).toEqual([[100]])
  expect(connection.values('PRAGMA auto_vacuum')).toEqual([[2]])
})
