import { expect, test } from 'vitest'
import type { Playlist } from '../../../database/records.ts'
import { findAccount } from './shared_account.ts'

const checked = (day: number, accountMaxConnections: number | null) => ({
  accountCheckedAt: new Date(2026, 2, day),
  accountMaxConnections,
})
const account = (host: string, username = 'ann@home', more = {}) => ({ kind: 'xtream', host, username, ...more })
const list = (m3uUrl: string) => ({ kind: 'm3u_url', m3uUrl })

test.each([
  { what: 'another port and scheme', other: account('https://tv.test:8443'), isShared: true },
  { what: "the account's M3U address", other: list('http://tv.test/get.php?username=ann%40home&password=x') },
  { what: 'a list whose channels have the login', sourceKey: 'http://tv.test:8080/live/ann%40home/x/7.ts' },
  { what: 'a list without any login', sourceKey: 'http://tv.test/7.ts', isShared: false },
  { what: 'another login', other: account('http://tv.test', 'bob'), isShared: false },
  { what: 'another server', other: account('http://films.test'), isShared: false },
])('$what', ({ other = list('http://edited.test/1'), sourceKey = '7', isShared = true }) => {
  const unknown = { accountCheckedAt: null, accountMaxConnections: null }
  const own = { id: 1, ...account('http://tv.test'), ...checked(1, 1) }
  const playlists = [own, { id: 2, ...unknown, ...other }].map(
    (playlist) => ({ password: 'x', ...playlist }) as unknown as Playlist,
  )
  const recordings = [
    { playlistId: 1, sourceKey: '7' },
    { playlistId: 2, sourceKey },
  ]
  const [first, second] = recordings.map((recording) => findAccount(playlists, recordings, recording))
  expect(first!.recordings).toEqual(isShared ? recordings : [recordings[0]])
  expect([second!.recordings.length, second!.limit]).toEqual(isShared ? [2, 1] : [1, 0])
})

test('the limit is what the provider has told last', () => {
  const playlists = [checked(1, 1), checked(3, 2), checked(2, 1), checked(4, null)].map(
    (answer, id) => ({ id, ...account('http://tv.test'), password: 'x', ...answer }) as unknown as Playlist,
  )
  expect(findAccount(playlists, [], { playlistId: 0, sourceKey: null }).limit).toBe(2)
})
