import { expect, test, vi } from 'vitest'
import { settingsStore } from '../../../core/settings/setting.ts'
import { valueOr } from '../../../core/state/async.ts'
import { Container } from '../../../core/state/container.ts'
import { builtInAdultPattern } from '../../../database/category_filters.ts'
import { insertChannels } from '../../../database/fixture_rows.ts'
import type { Recording } from '../../../database/records.ts'
import { fixtureRuntime } from '../../../platform/node/fixture_runtime.ts'
import { appDatabase } from '../../../platform/services.ts'
import { adultContentUnlocked } from './adult_content.ts'
import { isAdultRecording, playlistAccount, visibleRecordings, type VisibleRecordings } from './recording_list.ts'

const [news, adults, none] = ['News', 'Adults', null].map((categoryName) => ({ categoryName }))
test.each([
  ['of a channel that is still there', news, [news], false],
  ['whose channel has no category any more', news, [none], false],
  ['whose channel has moved to an adult category', news, [adults], true],
  ['from an adult category, of a channel that has moved', adults, [news], true],
  ['of a channel that is gone', news, [], false],
  ['from an adult category, of a channel that is gone', adults, [], true],
  ['that fits two channels', news, [news, news], true],
  ['without a source', news, null, true],
])('a recording %s is adult: %o in %o, %s', (_, stored, now, isAdult) => {
  const recording = { ...stored!, categoryMetadataKnown: true }
  expect(isAdultRecording(recording, builtInAdultPattern, now as never)).toBe(isAdult)
  expect(isAdultRecording({ ...recording, categoryMetadataKnown: false }, builtInAdultPattern, now as never)).toBe(true)
  expect(isAdultRecording(recording, undefined, now as never)).toBe(true)
})

test('locked and hidden recordings leave the list, or lose their names while they are still recorded', async () => {
  await using runtime = await fixtureRuntime()
  const { database, settings } = runtime
  const now = new Date()
  const playlist = { name: 'TV', kind: 'm3u_url', userAgent: '', createdAt: now, updatedAt: now }
  const playlistId = await database.playlists.insertPlaylist(playlist)
  await database.transaction(({ connection, recordings }) => {
    connection.exec(`INSERT INTO categories (id, playlist_id, provider_category_id, name, kind) VALUES
      (1, 1, '1', 'News', 'live'), (2, 1, '2', 'Adults', 'live'), (3, 1, '3', 'Dull', 'live')`)
    for (const categoryId of [1, 2, 3]) {
      const streamUrl = `http://host/${categoryId}`
      insertChannels(connection, [{ playlistId, categoryId, providerStreamId: '', name: 'One', streamUrl }])
      for (const status of ['completed', 'running'] as const) {
        recordings.insertRecording({
          playlistId,
          status,
          channelNameAtRecordTime: 'One',
          scheduledStartAt: now,
          scheduledEndAt: now,
          sourceKind: 'm3u',
          sourceKey: streamUrl,
          categoryName: 'Any',
          categoryMetadataKnown: true,
        })
      }
    }
  })
  await settings.set('parental.lock_enabled_v1', true)
  const c = new Container().override(appDatabase, () => database).override(settingsStore, () => settings)
  const visible = (): VisibleRecordings => valueOr(c.read(visibleRecordings), { recordings: [], maskedIds: new Set() })
  const shown = () => {
    const { recordings, maskedIds } = visible()
    const text = ({ id, status }: Recording) => `${maskedIds.has(id) ? 'locked' : 'open'} ${status} ${id}`
    return recordings.map(text).toSorted()
  }
  c.listen(visibleRecordings, () => {})
  await expect
    .poll(shown)
    .toEqual(['locked running 4', 'open completed 1', 'open completed 5', 'open running 2', 'open running 6'])

  // A row renders again when its recording is another object, and all rows do when `maskedIds` is another set.
  const before = visible()
  await database.recordings.setFileSize(2, 1e6)
  await vi.waitUntil(() => visible() !== before)
  expect(visible().maskedIds).toBe(before.maskedIds)
  expect(visible().recordings.filter((one) => !before.recordings.includes(one))).toMatchObject([{ id: 2 }])

  // The provider's list has the first channel a second time, in an adult category. Only the channel's id tells that the
  // recording is of the first one.
  const twin = { playlistId, categoryId: 2, providerStreamId: '', name: 'One', streamUrl: 'http://host/1' }
  await database.transaction(({ connection }) => insertChannels(connection, [twin]))
  await vi.waitUntil(() => !shown().includes('open completed 1'))
  await database.transaction(({ connection }) => connection.exec('UPDATE recordings SET channel_id = 1 WHERE id < 3'))
  await vi.waitUntil(() => shown().includes('open completed 1'))

  c.set(adultContentUnlocked, true)
  expect(shown()).toHaveLength(6)
  await database.categories.setHidden([3], true)
  await vi.waitUntil(() => !shown().includes('open completed 5'))
  expect(shown()).toContain('locked running 6')
  c.dispose()
})

test('a recording takes the connection of all playlists with its login, also of a list with the login in its streams', async () => {
  await using runtime = await fixtureRuntime()
  const { database } = runtime
  const now = new Date()
  const playlist = { name: 'TV', userAgent: '', createdAt: now, updatedAt: now }
  const account = { kind: 'xtream', host: 'http://tv.test', username: 'ann', password: 'x', accountMaxConnections: 1 }
  await database.playlists.insertPlaylist({ ...playlist, ...account })
  for (const streams of [['http://tv.test/', 'http://tv.test:8080/live/ann/x/1.ts'], ['http://tv.test/1.ts']]) {
    const playlistId = await database.playlists.insertPlaylist({
      ...playlist,
      kind: 'm3u_url',
      m3uUrl: 'http://list.test',
    })
    const channels = streams.map((streamUrl) => ({ playlistId, providerStreamId: '', name: 'One', streamUrl }))
    await database.transaction(({ connection }) => insertChannels(connection, channels))
  }
  const times = { scheduledStartAt: now, scheduledEndAt: now }
  await database.recordings.insertRecording({
    playlistId: 1,
    status: 'running',
    channelNameAtRecordTime: 'One',
    ...times,
  })
  const c = new Container().override(appDatabase, () => database)
  const accounts = [1, 2, 3].map(playlistAccount)
  for (const each of accounts) c.listen(each, () => {})
  const told = () => accounts.map((each) => [c.read(each).recordings.length, c.read(each).limit])
  await expect.poll(told).toEqual([
    [1, 1],
    [1, 1],
    [0, 0],
  ])
  c.dispose()
})
