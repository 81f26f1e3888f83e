import { afterEach, expect, test, vi } from 'vitest'
import { valueOr } from '../../../core/state/async.ts'
import { Container } from '../../../core/state/container.ts'
import { fixtureRuntime } from '../../../platform/node/fixture_runtime.ts'
import { appDatabase } from '../../../platform/services.ts'
import { nowPlayingByChannel, watchCurrentProgramme, watchUpcomingProgrammes } from './on_air.ts'

afterEach(() => vi.useRealTimers())

test('what is on changes with the minute, with a new guide, and not with one that is still being written', async () => {
  await using runtime = await fixtureRuntime()
  const { database } = runtime
  const now = new Date('2026-03-07T20:29:00Z')
  vi.useFakeTimers({ now, toFake: ['Date', 'setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  const playlist = { name: 'TV', kind: 'm3u_url', userAgent: '', createdAt: now, updatedAt: now }
  const playlistId = await database.playlists.insertPlaylist(playlist)
  const store = (revision: number, ...programmes: [title: string, start: string, stop: string][]) =>
    database.transaction(({ epgChannels, epgProgrammes }) => {
      const [epgChannelId] = epgChannels.insertChannels([
        { playlistId, providerChannelId: 'one', displayNames: ['One'], revision },
      ])
      epgProgrammes.insertProgrammes(
        programmes.map(([title, start, stop]) => ({
          epgChannelId: epgChannelId!,
          playlistId,
          providerChannelId: 'one',
          title,
          start: new Date(`2026-03-07T${start}Z`),
          stop: new Date(`2026-03-07T${stop}Z`),
          revision,
        })),
      )
    })
  await store(0, ['News', '20:00', '20:30'], ['Film', '20:30', '22:00'], ['Talk', '22:00', '23:00'])

  const c = new Container().override(appDatabase, () => database)
  const key = { playlistId, providerChannelId: 'one' }
  const titles = () => [
    valueOr(c.read(watchCurrentProgramme(key)), null)?.title,
    ...valueOr(c.read(watchUpcomingProgrammes(key)), []).map(({ title }) => title),
  ]
  c.listen(watchCurrentProgramme(key), () => {})
  c.listen(watchUpcomingProgrammes(key), () => {})
  const rows = [key, { playlistId, providerChannelId: 'without a guide' }].map(nowPlayingByChannel)
  for (const row of rows) c.listen(row, () => {})
  const inRows = () => rows.map((row) => valueOr(c.read(row), undefined)?.title)
  await expect.poll(titles).toEqual(['News', 'Film', 'Talk'])
  await expect.poll(inRows).toEqual(['News', undefined])
  vi.advanceTimersByTime(60_000)
  expect(titles()).toEqual(['Film', 'Talk'])
  expect(inRows()).toEqual(['Film', undefined])

  await store(1, ['Match', '20:00', '22:30'])
  expect(titles()).toEqual(['Film', 'Talk'])
  await database.transaction(({ connection }) => connection.exec('UPDATE playlists SET active_epg_revision = 1'))
  await expect.poll(titles).toEqual(['Match'])
  await expect.poll(inRows).toEqual(['Match', undefined])
  c.dispose()
})
