import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import { tellProgramEnds } from '../../../core/program_end.ts'
import { playerRouteArgs, type PlayerRouteArgs } from '../../locations.ts'
import { adultContentUnlocked } from '../../library/application/adult_content.ts'
import { selectedPlaylistId } from '../../library/application/playlist_state.ts'
import { castSession, isCasting, playOnReceiver } from '../../playback/application/casting.ts'
import { isPlaylistRecording } from '../../library/application/recording_list.ts'
import { fixtureCastSession, fixturePlayer } from '../../playback/application/fixture_player.ts'
import { contentId, contentKey, watchProgressKey } from '../../playback/application/playback_source.ts'
import { PlayerSession } from './player_session.ts'
import { channelPreview, paneController } from '../../playback/application/players.ts'

let tv: Awaited<ReturnType<typeof fixturePlayer>>
/** The page's locations, with "left", "home" or "refused" when the session asked for that. */
let page: string[]
let stop = () => {}
let playsElsewhere = false

beforeEach(async () => {
  vi.stubGlobal('reportError', (error: unknown) => {
    throw error
  })
  configureLogger({ print: () => {} })
  tv = await fixturePlayer()
  page = []
  // News and Sport are channels 1 and 2.
  await tv.db.transaction(({ connection }) =>
    connection.exec(`
      INSERT INTO categories (id, playlist_id, provider_category_id, name, kind, is_hidden) VALUES
        (1, 1, '1', 'Quiz', 'live', 0), (2, 1, '2', 'Hidden', 'live', 1);
      INSERT INTO channels (id, playlist_id, provider_stream_id, name, name_folded, stream_url, category_id, sort_order,
        is_hidden, custom_number) VALUES
        (3, 1, 'quiz', 'Quiz', '', 'http://tv.test/quiz.ts', 1, 3, 0, 123),
        (4, 1, 'gone', 'Gone', '', 'http://tv.test/gone.ts', NULL, 4, 1, 7),
        (5, 1, 'lost', 'Lost', '', 'http://tv.test/lost.ts', 2, 5, 0, 8)`),
  )
})
afterEach(async () => {
  stop()
  await tv[Symbol.asyncDispose]()
  vi.unstubAllGlobals()
})

function open(args: Partial<PlayerRouteArgs>) {
  const none = playerRouteArgs({ location: '', params: {}, query: new URLSearchParams() })
  const session = new PlayerSession(
    tv.c,
    { ...none, playlistId: 1, ...args },
    {
      setLocation: (location) => page.push(location),
      leave: () => page.push('left'),
      goHome: () => page.push('home'),
      playsElsewhere: async () => playsElsewhere,
      tellRefused: () => page.push('refused'),
    },
  )
  stop = session.start()
  return session
}

const player = () => tv.c.read(paneController(0))
/** Waits until the newest engine has opened this address. */
const plays = (address: string) => expect.poll(() => tv.engines.at(-1)?.opened.at(-1)).toBe(`http://tv.test/${address}`)

/** Waits until the engine of this number has its source. */
const opens = (count: number) => expect.poll(() => tv.engines[count - 1]?.opened.length).toBe(1)

test('zapping goes round the channels that may be seen, at once, and takes the address with it', async () => {
  const session = open({ itemId: 1 })
  await plays('news.ts')
  await Promise.all([session.zap(1), session.zap(1), session.zap(1)])
  expect(session.state).toMatchObject({ channel: { name: 'news' }, switches: 3 })
  await session.zap(-1)
  await plays('quiz.ts')
  expect(page).toEqual([2, 3, 1, 3].map((id) => `/player/1/${id}`))
})

test('where the list of channels can’t be read, zapping says so, and reads it anew the next time', async () => {
  const { listVisibleChannels } = tv.db.channels
  const reading = vi.spyOn(listVisibleChannels, 'watch').mockImplementation((_, __, fail) => {
    queueMicrotask(() => fail(new Error('disk I/O error')))
    return () => {}
  })
  const session = open({ itemId: 1 })
  await plays('news.ts')
  await expect(session.zap(1)).rejects.toThrow('disk I/O error')
  reading.mockRestore()
  await session.zap(1)
  await plays('sport.ts')
})

test('only a number that the user gave leads to a channel, and not to one that is hidden', async () => {
  const session = open({ itemId: 1 })
  await plays('news.ts')
  expect([await session.goToNumber(1), await session.goToNumber(7), await session.goToNumber(8)]).toEqual(
    Array(3).fill(false),
  )
  expect(await session.goToNumber(123)).toBe(true)
  await plays('quiz.ts')
})

test.each([
  { what: 'a hidden channel', args: { itemId: 4 } },
  { what: 'a channel of a hidden category', args: { itemId: 5 } },
  { what: 'a channel that is gone', args: { itemId: 99 } },
  { what: 'a channel of another playlist', args: { itemId: 1, playlistId: 2 } },
])('$what doesn’t open by its address, and a channel key leads out of it', async ({ args }) => {
  const session = open(args)
  await expect.poll(() => player().state).toMatchObject({ phase: 'missing', reason: 'missingRow' })
  expect(tv.troubles).toEqual(['content_not_found'])
  await session.zap(1)
  await plays('news.ts')
})

test('a film that can’t be read now says so, and the next try opens it', async () => {
  const rename = (from: string, to: string) =>
    tv.db.transaction(({ connection }) => connection.exec(`ALTER TABLE ${from} RENAME TO ${to}`))
  await rename('movies', 'elsewhere')
  const session = open({ itemId: 1, movieId: 1 })
  await expect.poll(() => player().state).toMatchObject({ phase: 'failed', error: { message: /no such table/ } })
  await rename('elsewhere', 'movies')
  await session.retry()
  await plays('film.mkv')
})

test('a recording whose file is gone says so, and one that is gone itself', async () => {
  const now = new Date()
  const window = { scheduledStartAt: now, scheduledEndAt: now, createdAt: now }
  const caught = { playlistId: 1, status: 'completed', filePath: 'recordings/1.ts', channelNameAtRecordTime: 'Sport' }
  const id = await tv.db.recordings.insertRecording({ ...caught, ...window })
  open({ itemId: id, recordingId: id })
  await expect.poll(() => tv.engines[0]?.opened).toEqual(['file://documents/recordings/1.ts'])
  tv.engine.fail('gone')
  expect(player().state).toMatchObject({ phase: 'unavailable' })
  stop()
  open({ itemId: 9, recordingId: 9 })
  await expect.poll(() => player().state).toMatchObject({ phase: 'missing' })
  expect(tv.troubles).toEqual(['gone', 'recording_file_missing', 'recording_missing'])
})

test('a film starts where its address says, and after a reload where it was left', async () => {
  const film = { itemId: 1, movieId: 1 }
  open({ ...film, resumeMs: 90_000 })
  await plays('film.mkv')
  tv.engine.start(600_000)
  await expect.poll(() => tv.engine.seeks).toEqual([90_000])
  expect(page).toEqual(['/player/vod/1/1'])
  tv.engine.moveTo(91_000)
  stop()
  await expect.poll(() => tv.db.watchProgress.findPosition(1, 'movie', 1)).toBe(91_000)

  open(film)
  await expect.poll(() => player().source).toMatchObject({ kind: 'movie', resumeAtMs: 91_000 })
})

test.each(['another page', 'a reload', 'a crash'])('after $0 a recording goes on where it was', async (what) => {
  const now = new Date()
  const window = { scheduledStartAt: now, scheduledEndAt: now, createdAt: now }
  const caught = { playlistId: 1, status: 'completed', filePath: 'recordings/1.ts', channelNameAtRecordTime: 'Sport' }
  const id = await tv.db.recordings.insertRecording({ ...caught, ...window })
  const loaded = new EventTarget()
  vi.stubGlobal('addEventListener', loaded.addEventListener.bind(loaded))
  vi.stubGlobal('removeEventListener', loaded.removeEventListener.bind(loaded))
  const recording = { itemId: id, recordingId: id }
  const session = open(recording)
  await opens(1)
  tv.engine.start(7_200_000)
  await player().seekTo(5_400_000)
  if (what === 'a reload') loaded.dispatchEvent(new Event('pagehide'))
  if (what === 'a crash') tellProgramEnds()
  stop()
  await expect.poll(() => player().state.phase).toBe('idle')
  if (what === 'another page') stop = session.start()
  else open(recording)
  await opens(2)
  tv.engine.start(7_200_000)
  await expect.poll(() => tv.engine.seeks).toEqual([5_400_000])
  // A recording that the user opens anew starts at its beginning.
  stop()
  open(recording)
  await opens(3)
  expect(player().positionMs).toBe(0)
})

test('a film goes on where a receiver was that played on after its page had gone', async () => {
  tv.c.read(castSession)
  const media = { title: '', subtitle: null, imageAddress: null, state: 'playing', isRefused: false } as const
  const content = { key: contentKey(tv.sources.film), startMs: 0, progressKey: watchProgressKey(tv.sources.film) }
  const at = (atSeconds: number) => ({
    ...fixtureCastSession,
    content,
    media: { ...media, atSeconds, durationSeconds: 7200 },
  })
  for (const atSeconds of [60, 5400]) tv.casting.tell(at(atSeconds))
  tv.casting.tell(null)
  // The place is stored, too, for "Continue watching" and the next start of the program.
  await expect.poll(() => tv.db.watchProgress.findPosition(1, 'movie', 1)).toBe(5_400_000)
  const film = { itemId: 1, movieId: 1 }
  for (const [i, seeks] of [5_400_000, 600_000].entries()) {
    open(film)
    await opens(i + 1)
    tv.engine.start(7_200_000)
    await expect.poll(() => tv.engine.seeks).toEqual([seeks])
    await player().seekTo(600_000)
    stop()
    await expect.poll(() => tv.db.watchProgress.findPosition(1, 'movie', 1)).toBe(600_000)
  }
})

test('a page that was covered plays on, unless the user has gone on to another playlist meanwhile', async () => {
  const session = open({ itemId: 1 })
  await plays('news.ts')
  await session.zap(1)
  await plays('sport.ts')
  stop()
  await expect.poll(() => player().state.phase).toBe('idle')
  stop = session.start()
  await plays('sport.ts')
  tv.c.set(selectedPlaylistId, 2)
  expect(page.at(-1)).toBe('left')
})

test('what is locked while it plays gives way to the home page, also when it was paused or covered then', async () => {
  await tv.settings.set('parental.lock_enabled_v1', true)
  tv.c.set(adultContentUnlocked, true)
  await tv.db.transaction(({ connection }) => connection.exec(`UPDATE categories SET name = 'XXX' WHERE id = 1`))
  const session = open({ itemId: 3 })
  await plays('quiz.ts')
  tv.engine.start()
  await player().onAppPaused()
  tv.c.set(adultContentUnlocked, false)
  await player().onAppResumed()
  expect([page, player().state.phase, tv.engine.isDisposed]).toEqual([['home'], 'idle', true])

  tv.c.set(adultContentUnlocked, true)
  stop = session.start()
  await plays('quiz.ts')
  stop()
  const { length } = tv.engines
  tv.c.set(adultContentUnlocked, false)
  stop = session.start()
  expect([page, tv.engines.length]).toEqual([['home', 'home'], length])
})

test('what plays when the lock closes ends, also where a refresh has put it in another category since', async () => {
  await tv.settings.set('parental.lock_enabled_v1', true)
  tv.c.set(adultContentUnlocked, true)
  open({ itemId: 3 })
  await plays('quiz.ts')
  await tv.db.transaction(({ connection }) =>
    connection.exec(`
      INSERT INTO categories (id, playlist_id, provider_category_id, name, kind) VALUES (9, 1, '9', 'XXX', 'live');
      UPDATE channels SET category_id = 9 WHERE id = 3`),
  )
  tv.c.set(adultContentUnlocked, false)
  await expect.poll(() => page).toEqual(['home'])
})

test('a channel that has gone to another program isn’t opened here', async () => {
  playsElsewhere = true
  open({ itemId: 1 })
  await expect.poll(() => page).toEqual(['left'])
  playsElsewhere = false
  expect([player().state.phase, tv.engines.length]).toEqual(['initial', 0])
})

test('a channel that went to another program later comes back when it is chosen here', async () => {
  const session = open({ itemId: 1 })
  await plays('news.ts')
  await player().standBy()
  session.switchTo(tv.sources.news.channel)
  await expect.poll(() => tv.engines.length).toBe(2)
  await plays('news.ts')
})

test('while a receiver plays, channels go there with their headers, and live TV has no preview', async () => {
  tv.c.read(castSession)
  tv.casting.tell(fixtureCastSession)
  const session = open({ itemId: 1 })
  await expect.poll(() => tv.casting.loads.length).toBe(1)
  await session.zap(1)
  await expect.poll(() => tv.casting.loads.length).toBe(2)
  expect(tv.casting.loads[1]).toMatchObject({
    address: 'http://tv.test/sport.ts',
    headers: { 'User-Agent': 'Kodi', Referer: 'http://sport.test' },
    isLive: true,
  })
  session.returnToPreview()
  tv.casting.tell(null)
  await plays('sport.ts')
  expect(tv.c.read(channelPreview).state.status).toBe('idle')
})

test('a film goes on where the receiver left it, and one that the receiver never had where it was', async () => {
  open({ itemId: 1, movieId: 1, resumeMs: 60_000 })
  await plays('film.mkv')
  // With null, the receiver plays something else. Otherwise it plays the film up to this second: first after this
  // window has sent the film there, and then after another window has.
  for (const atSeconds of [null, 90, 120]) {
    tv.casting.tell(fixtureCastSession)
    const { source, positionMs } = player()
    await player().standBy()
    expect(tv.engine.isDisposed).toBe(true)
    if (atSeconds === 90) await playOnReceiver(tv.c, source!, positionMs)
    const media = { title: '', subtitle: null, imageAddress: null, state: 'playing', isRefused: false } as const
    const content = tv.casting.loads[0]?.content ?? null
    tv.casting.tell({ ...fixtureCastSession, content, media: { ...media, atSeconds: atSeconds ?? 10 } })
    await expect.poll(() => tv.c.read(isCasting)).toBe(true)
    const { length } = tv.engines
    tv.casting.tell(null)
    await expect.poll(() => tv.engines.length).toBe(length + 1)
    await plays('film.mkv')
    tv.engine.start(600_000)
    await expect.poll(() => tv.engine.seeks).toEqual([atSeconds ? atSeconds * 1000 : 60_000])
  }
  expect(tv.casting.loads).toMatchObject([{ startSeconds: 60, isLive: false }])
})

test('a picture whose connection a lost receiver still had comes when that has stopped', async () => {
  open({ itemId: 1 })
  await plays('news.ts')
  tv.casting.tell({ ...fixtureCastSession, isLeft: true })
  tv.engine.fail('concurrent')
  expect(player().state.phase).toBe('failed')
  const { length } = tv.engines
  tv.casting.tell(null)
  await expect.poll(() => tv.engines.length).toBe(length + 1)
})

test('a picture whose connection a recording has taken comes back after it', async () => {
  open({ itemId: 1 })
  await plays('news.ts')
  tv.engine.start()
  const { recordings } = tv.db
  const now = new Date()
  const window = { scheduledStartAt: now, scheduledEndAt: now }
  const recording = { playlistId: 1, status: 'running', channelNameAtRecordTime: 'Sport', ...window }
  const id = await recordings.insertRecording(recording)
  await vi.waitUntil(() => tv.c.read(isPlaylistRecording(1)))
  tv.engine.fail('concurrent')
  expect(player().state.phase).toBe('failed')
  const { length } = tv.engines
  await recordings.transitionStatus(id, 'running', 'completed', now)
  await expect.poll(() => tv.engines.length).toBe(length + 1)

  // Without a new recording, another device has taken the connection: the player doesn't try again by itself.
  tv.engine.fail('concurrent')
  expect(player().state.phase).toBe('failed')
  const next = await recordings.insertRecording(recording)
  await vi.waitUntil(() => tv.c.read(isPlaylistRecording(1)))
  await player().reopen()
  tv.engine.start()
  // The failure comes after the end of the recording, since the picture first plays its buffer.
  await recordings.transitionStatus(next, 'running', 'completed', now)
  await vi.waitUntil(() => !tv.c.read(isPlaylistRecording(1)))
  tv.engine.fail('concurrent')
  await expect.poll(() => player().state.phase).toBe('opening')
})

test('back in live TV the preview has the last channel, also one that failed', async () => {
  const session = open({ itemId: 1 })
  await plays('news.ts')
  tv.engine.start()
  const { engine } = tv
  session.returnToPreview()
  stop()
  const preview = tv.c.read(channelPreview)
  expect(preview.state).toEqual({ status: 'playing', channelId: 1, message: null })
  expect(engine.isDisposed).toBe(false)

  await preview.stop()
  const second = open({ itemId: 2 })
  await plays('sport.ts')
  tv.engine.fail('auth')
  expect(player().state.phase).toBe('failed')
  second.returnToPreview()
  stop()
  await expect.poll(() => preview.state.channelId).toBe(contentId(tv.sources.sport))

  // The page is left before its session has found the channel.
  expect(player().takeOver(preview)).toBe(true)
  open({ itemId: 2 }).returnToPreview()
  stop()
  await expect.poll(() => preview.state.channelId).toBe(contentId(tv.sources.sport))

  // The page is left right after a switch, before the next channel plays.
  await preview.stop()
  const third = open({ itemId: 1 })
  await plays('news.ts')
  tv.engine.start()
  third.switchTo(tv.sources.sport.channel)
  third.returnToPreview()
  stop()
  await plays('sport.ts')
  expect(preview.state.channelId).toBe(contentId(tv.sources.sport))
})
