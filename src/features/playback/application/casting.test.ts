import { expect, test, vi } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import type { CastMedia } from '../../../platform/contracts.ts'
import { adultContentUnlocked } from '../../library/application/adult_content.ts'
import { castSession, playAgain, takeFromReceiver } from './casting.ts'
import { fixtureCastSession, fixturePlayer } from './fixture_player.ts'
import { contentKey, type PlaybackSource } from './playback_source.ts'

type Sources = Awaited<ReturnType<typeof fixturePlayer>>['sources']

// The channel "news" and the film are adult content. This page has sent nothing to the receiver, as after a reload, so
// it knows only the keys of what plays there.
test.each<{ plays: string; played: (keyof Sources)[]; ends: boolean; isLeft?: boolean }>([
  { plays: 'an adult channel', played: ['news'], ends: true },
  { plays: 'an adult channel since a crash', played: ['news'], ends: true, isLeft: true },
  { plays: 'an adult channel’s archive', played: ['pastNews'], ends: true },
  { plays: 'an adult film', played: ['film'], ends: true },
  { plays: 'another channel', played: ['sport'], ends: false },
  { plays: 'another channel, after an adult one', played: ['news', 'sport'], ends: false },
])('the lock closes while a receiver plays $plays: it ends: $ends', async ({ played, ends, isLeft = false }) => {
  configureLogger({ print: () => {} })
  await using tv = await fixturePlayer()
  const endSession = vi.fn<() => Promise<void>>().mockResolvedValue()
  Object.assign(tv.casting, { endSession })
  await tv.settings.set('parental.lock_enabled_v1', true)
  tv.c.set(adultContentUnlocked, true)
  await tv.db.transaction(({ connection }) =>
    connection.exec(`
      INSERT INTO categories (id, playlist_id, provider_category_id, name, kind) VALUES
        (1, 1, '1', 'XXX', 'live'), (2, 1, '2', 'XXX', 'vod'), (3, 1, '3', 'Sports', 'live');
      UPDATE channels SET category_id = iif(name = 'news', 1, 3), provider_stream_id = 'the guide of both';
      UPDATE movies SET category_id = 2`),
  )
  tv.c.read(castSession)
  const tell = (source: PlaybackSource) =>
    tv.casting.tell({ ...fixtureCastSession, isLeft, content: { key: contentKey(source), startMs: 0 } })
  for (const name of played) tell(tv.sources[name])
  tv.c.set(adultContentUnlocked, false)
  // A session that should still go on is ended here, by an adult channel. The single call proves that it went on so
  // far.
  if (!ends) tell(tv.sources.news)
  await expect.poll(() => endSession.mock.calls.length).toBeGreaterThan(0)
  expect(endSession).toHaveBeenCalledOnce()
})

test.each([
  { reached: 3000, isRefused: false, goesOnAt: [3000] },
  { reached: 3000, isRefused: true, goesOnAt: [3000, 3000] },
  { reached: 7195, isRefused: false, goesOnAt: [0] },
])('a film of two hours that ended on a receiver at $reached s goes on at $goesOnAt', async (ended) => {
  await using tv = await fixturePlayer()
  const { film } = tv.sources
  tv.c.read(castSession)
  const media = { title: 'Film', subtitle: null, imageAddress: null, isRefused: false, durationSeconds: 7200 }
  const content = { key: contentKey(film), startMs: 0 }
  const playing = { ...media, state: 'playing', atSeconds: ended.reached } as const
  tv.casting.tell({ ...fixtureCastSession, content, media: playing })
  tv.casting.tell({ ...fixtureCastSession, content, media: { ...media, state: 'idle', atSeconds: 0 } })
  const { load } = tv.casting
  if (ended.isRefused) Object.assign(tv.casting, { load: async (sent: CastMedia) => !(await load(sent)) })
  for (const _ of ended.goesOnAt) {
    expect(await playAgain(tv.c, { source: film, positionMs: 0 })).toBe(!ended.isRefused)
  }
  expect(tv.casting.loads.map(({ startSeconds }) => startSeconds)).toEqual(ended.goesOnAt)
})

test('a past programme goes on where the receiver was, though a guide refresh has given it another id', async () => {
  await using tv = await fixturePlayer()
  const { pastNews } = tv.sources
  tv.c.read(castSession)
  const media = { title: 'At noon', subtitle: null, imageAddress: null, isRefused: false, durationSeconds: 3600 }
  const content = { key: contentKey(pastNews), startMs: 0 }
  tv.casting.tell({ ...fixtureCastSession, content, media: { ...media, state: 'playing', atSeconds: 1800 } })
  const refreshed = { ...pastNews, programme: { ...pastNews.programme, id: 10 } }
  expect(takeFromReceiver(tv.c, refreshed)).toBe(1_800_000)
})
