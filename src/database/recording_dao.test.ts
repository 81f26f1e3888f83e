import { expect, test } from 'vitest'
import { SqliteConnection } from '../platform/node/sqlite.ts'
import { AccessObjects } from './access_objects.ts'
import { openSchema } from './migrations.ts'

test('running recordings come first, then planned ones in their order, then the others by when they were on', () => {
  const connection = new SqliteConnection(':memory:')
  openSchema(connection)
  const { playlists, recordings } = new AccessObjects(connection)
  const at = (day: number) => new Date(Date.UTC(2026, 2, day))
  const playlistId = playlists.insertPlaylist({
    name: 'TV',
    kind: 'm3u_url',
    userAgent: '',
    createdAt: at(1),
    updatedAt: at(1),
  })
  const add = (status: string, day: number, isBegun = true) => {
    const times = {
      scheduledStartAt: at(day),
      scheduledEndAt: at(day),
      startedAt: isBegun ? at(day) : null,
      createdAt: at(1),
    }
    recordings.insertRecording({ playlistId, status, channelNameAtRecordTime: `${status} on ${day}`, ...times })
  }
  add('completed', 3)
  add('pending', 9, false)
  // This recording was missed, so it has no start.
  add('failed', 4, false)
  add('pending', 7, false)
  add('completed', 5)
  add('running', 6)
  const listed = [...recordings.listAll()].map(({ channelNameAtRecordTime }) => channelNameAtRecordTime)
  expect(listed).toEqual([
    'running on 6',
    'pending on 7',
    'pending on 9',
    'completed on 5',
    'failed on 4',
    'completed on 3',
  ])
})
