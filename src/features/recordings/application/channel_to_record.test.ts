import { afterEach, beforeEach, expect, test } from 'vitest'
import { insertChannels } from '../../../database/fixture_rows.ts'
import { recordingFromRow } from '../../../database/records.ts'
import type { NewRecording } from '../../../database/schema.ts'
import { fixtureRuntime } from '../../../platform/node/fixture_runtime.ts'
import { findChannelToRecord } from './channel_to_record.ts'

let runtime: Awaited<ReturnType<typeof fixtureRuntime>>
beforeEach(async () => {
  runtime = await fixtureRuntime()
})
afterEach(() => runtime[Symbol.asyncDispose]())

const live = (id: number) => `http://tv.test/live/user/pass/${id}.ts`
/** The playlist's channels, in rows 1 to 5. */
const channels = [
  { name: 'News', xtreamStreamId: '7', streamUrl: live(7) },
  { name: 'Older', streamUrl: live(123) },
  { name: 'Longer', streamUrl: live(1234) },
  { name: 'Twin', xtreamStreamId: '9', streamUrl: live(9) },
  { name: 'Twin', xtreamStreamId: '9', streamUrl: live(9) },
]

test.each<[string, Partial<NewRecording>, found: string, kind?: string]>([
  ['whose channel has a new row', { channelId: null, sourceKind: 'xtream', sourceKey: '7' }, 'News 1'],
  ['whose channel is known by its address', { sourceKind: 'xtream', sourceKey: '123' }, 'Older 2'],
  ['of an older version', { channelId: 3 }, 'Longer 3'],
  ['whose channel has another stream now', { channelId: 2, sourceKind: 'xtream', sourceKey: '7' }, 'Older 2'],
  ['whose address has another login now', { channelId: 1, sourceKind: 'm3u', sourceKey: live(6) }, 'News 1', 'm3u_url'],
  ['of an M3U channel', { sourceKind: 'm3u', sourceKey: live(7) }, 'News 1', 'm3u_url'],
  ['of a deleted channel', { channelId: null }, 'failure_channel_deleted'],
  ['of a channel that is gone', { sourceKind: 'xtream', sourceKey: '8' }, 'failure_source_missing'],
  ['of an address that is gone', { sourceKind: 'm3u', sourceKey: live(8) }, 'failure_source_changed', 'm3u_url'],
  ['of another kind of playlist', { sourceKind: 'm3u', sourceKey: live(7) }, 'failure_source_changed'],
  ['that fits two channels', { sourceKind: 'xtream', sourceKey: '9' }, 'failure_source_ambiguous'],
])('the channel of a recording %s', async (_, recording, found, kind = 'xtream') => {
  const { database } = runtime
  const now = new Date()
  const playlistId = await database.playlists.insertPlaylist({
    name: 'TV',
    kind,
    userAgent: '',
    createdAt: now,
    updatedAt: now,
  })
  const listed = channels.map((channel, i) => ({ playlistId, providerStreamId: String(i), ...channel }))
  await database.transaction(({ connection }) => insertChannels(connection, listed))
  const times = { scheduledStartAt: now, scheduledEndAt: now }
  const id = await database.recordings.insertRecording({
    playlistId,
    channelNameAtRecordTime: '',
    ...times,
    ...recording,
  })
  const source = await findChannelToRecord(database, recordingFromRow((await database.recordings.findById(id))!))
  const { channelId } = (await database.recordings.findById(id))!
  expect(typeof source === 'string' ? source : `${source.channel.name} ${channelId}`).toBe(found)
})
