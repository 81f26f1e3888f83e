import { HttpFailure } from '../../../core/network/http.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import {
  bufferSizeSetting,
  connectTimeoutSetting,
  hardwareDecodeSetting,
  receiveTimeoutSetting,
} from '../../../core/settings/app_settings.ts'
import { ChannelPreviewController } from './channel_preview.ts'
import { mainEngineFactory } from './engines.ts'
import { FakeEngine } from './fake_engine.ts'
import { fixturePlayer } from './fixture_player.ts'
import { PlayerController } from './player_controller.ts'
import type { PlayerState } from './player_state.ts'
import { noSubtitles } from './track_preferences.ts'

let tv: Awaited<ReturnType<typeof fixturePlayer>>
let player: PlayerController
let states: PlayerState[]

beforeEach(async () => {
  configureLogger({ print: () => {} })
  tv = await fixturePlayer()
  vi.useFakeTimers()
  player = new PlayerController(tv.c)
  states = []
  player.stateChanges.listen((state) => states.push(state))
})
afterEach(async () => {
  await player.dispose()
  vi.useRealTimers()
  await tv[Symbol.asyncDispose]()
})

const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000)
const phases = () => states.map(({ phase }) => phase)

async function watch(source: keyof typeof tv.sources, durationMs = 0) {
  await player.open(tv.sources[source])
  tv.engine.start(durationMs)
}

/** Lets the picture move for so many seconds. */
async function playFor(count: number) {
  for (let i = 0; i < count; i++) {
    tv.engine.moveTo(tv.engine.positionMs + 1000)
    await seconds(1)
  }
}

const storedProgress = () =>
  tv.db.transaction(({ connection }) =>
    connection.values('SELECT kind, content_id, provider_id, position_ms, duration_ms FROM watch_progress'),
  )

test('a channel opens with its own headers, plays, pauses, plays on and stops', async () => {
  await watch('sport')
  expect(tv.engine.opened).toEqual(['http://tv.test/sport.ts'])
  expect(tv.engine.headers[0]).toMatchObject({
    Referer: 'http://sport.test',
    'User-Agent': expect.stringMatching('Kodi'),
  })
  await playFor(2)
  await player.pause()
  expect(tv.engine.playing).toBe(false)
  await seconds(60)
  await player.resume()
  await player.stop()
  expect(phases()).toEqual(['opening', 'playing', 'playing', 'playing', 'paused', 'playing', 'idle'])
  expect(tv.engine.isDisposed).toBe(true)
})

test('a lost channel is tried again after 1, 2, 4, 8 and 16 s, then every 30 s for ever', async () => {
  await watch('news')
  tv.network.answers = false
  tv.engine.refusal = new HttpFailure('connectionError', 'Connection refused')
  await seconds(4)
  tv.engine.fail('network')
  const waits = []
  for (let i = 0; i < 8; i++) {
    const state = player.state
    if (state.phase !== 'retrying') throw new Error(state.phase)
    const waitMs = state.dueAt.getTime() - Date.now()
    waits.push([state.attempt, waitMs / 1000, state.slow])
    const opened = tv.engine.opened.length
    await vi.advanceTimersByTimeAsync(waitMs - 1)
    expect(tv.engine.opened.length).toBe(opened)
    await vi.advanceTimersByTimeAsync(1)
    expect(tv.engine.opened.length).toBe(opened + 1)
  }
  expect(waits).toEqual([
    [1, 1, false],
    [2, 2, false],
    [3, 4, false],
    [4, 8, false],
    [5, 16, false],
    [5, 30, true],
    [5, 30, true],
    [5, 30, true],
  ])
  expect(tv.troubles.filter((trouble) => trouble === 'reconnect_exhausted')).toHaveLength(1)
  expect(player.state).toMatchObject({ error: { kind: 'network', reachability: 'unreachable' } })
  expect(states.findLast(({ phase }) => phase === 'opening')).toMatchObject({ slowRetry: true })

  // The stream is back: once it has played for 30 s, the next failure begins with a short wait again.
  tv.engine.refusal = null
  await seconds(30)
  tv.engine.start()
  await playFor(31)
  await seconds(4)
  tv.engine.fail('network')
  expect(player.state).toMatchObject({ phase: 'retrying', attempt: 1 })
})

test('several messages about one failure count as one', async () => {
  await player.open(tv.sources.news)
  tv.engine.fail('unreachable')
  tv.engine.fail('network')
  expect(player.state).toMatchObject({ phase: 'retrying', attempt: 1 })
})

test('a channel that stands still is stalled after 2 s and opened again after 20', async () => {
  await watch('news')
  await playFor(3)
  tv.engine.buffering = true
  await seconds(2)
  expect(player.state.phase).toBe('stalled')
  tv.engine.moveTo(3500)
  expect(player.state.phase).toBe('playing')
  await seconds(20)
  expect(player.state).toMatchObject({ phase: 'retrying', error: { kind: 'silent', reachability: 'reachable' } })
  await seconds(1)
  expect(tv.engine.opened).toHaveLength(2)
})

test('a channel that never starts is opened again after 12 s', async () => {
  await player.open(tv.sources.news)
  await seconds(13)
  await seconds(12)
  expect(player.state).toMatchObject({ phase: 'retrying', attempt: 2 })
  expect(tv.troubles).toEqual(['open_timed_out'])
})

test('the user’s own time-outs decide how long an opening and a silent stream are waited for', async () => {
  tv.c.set(connectTimeoutSetting, 60)
  tv.c.set(receiveTimeoutSetting, 40)
  await player.open(tv.sources.news)
  await seconds(61)
  tv.engine.start()
  await playFor(1)
  await seconds(37)
  expect(phases()).toEqual(['opening', 'playing', 'playing', 'stalled'])
  await seconds(2)
  expect(player.state).toMatchObject({ phase: 'retrying', error: { kind: 'silent' } })
  // A recording is a file, so the time-out for connections doesn't count.
  await player.open(tv.sources.recording)
  await seconds(12)
  expect(player.state).toMatchObject({ phase: 'failed', error: { message: 'Stream did not start within 12s' } })
})

test('an error while the picture moves is only acted on when the picture stops', async () => {
  await watch('news')
  await playFor(2)
  tv.engine.fail('unknown')
  await playFor(7)
  expect(player.state.phase).toBe('playing')
  tv.engine.fail('unknown')
  await seconds(6)
  expect(player.state.phase).toBe('retrying')
})

test('a live stream that is said to end goes on while it plays', async () => {
  await watch('news')
  await playFor(2)
  tv.engine.completions.emit()
  await playFor(2)
  expect(player.state.phase).toBe('playing')
  tv.engine.playing = false
  tv.engine.completions.emit()
  expect(player.state).toMatchObject({ phase: 'retrying', attempt: 1 })
})

test.each([
  { source: 'news', told: { phase: 'retrying', error: { kind: 'frozen' } } },
  { source: 'film', told: { phase: 'failed', error: { kind: 'frozen' } } },
] as const)('a frozen picture is opened again quietly, and then told: $source', async ({ source, told }) => {
  let frames = 0
  let sounds = 0
  const show = async (count: number, movesPicture: boolean) => {
    for (let i = 0; i < count; i++) {
      tv.engine.showFrames((frames += movesPicture ? 25 : 0), (sounds += 47))
      await seconds(1)
    }
  }
  await watch(source, source === 'film' ? 3_600_000 : 0)
  await show(17, true)
  await show(13, false)
  expect(tv.engine.opened).toHaveLength(1)
  await show(2, false)
  expect(tv.engine.opened).toHaveLength(2)
  tv.engine.start()
  // This time the picture never moves.
  frames = 1
  await show(15, false)
  expect(states.findLast(({ phase }) => phase !== 'opening')).toMatchObject(told)
  expect(tv.troubles).toEqual(['picture_frozen', 'picture_frozen'])
})

test('what is tried again by the user gets a new engine', async () => {
  await player.open(tv.sources.news)
  tv.engine.fail('refused')
  await player.reopen()
  expect(tv.engines.map(({ opened }) => opened.length)).toEqual([1, 1])
})

test.each<[string, Parameters<FakeEngine['fail']>, object]>([
  ['login', ['auth'], { phase: 'failed', error: { kind: 'auth' } }],
  ['connections', ['concurrent'], { phase: 'failed', error: { kind: 'concurrent' } }],
  ['refusal', ['refused'], { phase: 'failed', error: { kind: 'refused' } }],
  ['codec', ['codec'], { phase: 'failed', error: { kind: 'codec' } }],
  ['gone', ['gone'], { phase: 'missing', reason: 'providerGone' }],
])('what no retry can mend ends at once: %s', async (_, failure, state) => {
  await player.open(tv.sources.news)
  tv.engine.fail(...failure)
  expect(player.state).toMatchObject(state)
  await seconds(60)
  expect(tv.engine.opened).toHaveLength(1)
})

test.each<[string, Parameters<FakeEngine['fail']>, object]>([
  ['a login that works is refused', ['concurrent', { mayPass: true }], { kind: 'concurrent' }],
  ['the login is no longer right', ['auth'], { kind: 'auth' }],
  ['a recording takes the connection', ['concurrent'], { kind: 'concurrent' }],
  ['the provider no longer sends it', ['gone'], { kind: 'gone' }],
  ['packets are lost again and again', ['decode'], { kind: 'timeout' }],
])('a channel that has played comes back, though %s, and the user reads why', async (_, failure, error) => {
  await watch('news')
  await playFor(5)
  tv.engine.fail('network')
  for (const waits of [1, 2, 4, 8, 16, 30, 30]) {
    await seconds(waits)
    tv.engine.fail(...failure)
  }
  expect(player.state).toMatchObject({ phase: 'retrying', slow: true, error })
  await player.reopen()
  tv.engine.fail(...failure)
  await seconds(1)
  tv.engine.start()
  expect(player.state.phase).toBe('playing')

  // The sport channel has never played, so the player gives it up after the same failures.
  await player.open(tv.sources.sport)
  for (let i = 0; i < 2; i++) {
    tv.engine.fail(failure[0], { ...failure[1], mayPass: false })
    await seconds(0)
  }
  expect(player.state.phase).toMatch(/failed|missing/)
})

test('a stream that has played well is opened again as quietly as the first time', async () => {
  await watch('news')
  for (let i = 0; i < 3; i++) {
    await playFor(12)
    tv.engine.fail('decode')
    await seconds(0)
    tv.engine.start()
  }
  expect([phases().filter((phase) => phase === 'opening').length, phases()]).toEqual([
    4,
    expect.not.arrayContaining(['retrying']),
  ])
})

test('sound that the device lacks is told once for each channel, and the picture plays on', async () => {
  const notices: string[] = []
  player.notices.listen((kind) => notices.push(kind))
  const dropSound = () => tv.engine.fail('soundLeftOut')
  await watch('news')
  dropSound()
  dropSound()
  await player.reopen()
  dropSound()
  tv.engine.start()
  expect(player.state.phase).toBe('playing')
  await watch('sport')
  dropSound()
  expect(notices).toEqual(['soundLeftOut', 'soundLeftOut'])
})

test('of two quick openings only the second one counts', async () => {
  const first = player.open(tv.sources.news)
  await Promise.all([first, player.open(tv.sources.sport)])
  expect(tv.engines).toHaveLength(1)
  expect(tv.engine.opened).toEqual(['http://tv.test/sport.ts'])
  // An event about the previous channel must not count for the new one.
  const third = player.open(tv.sources.news)
  tv.engine.fail('auth')
  await third
  tv.engine.start()
  expect(player.state).toMatchObject({ phase: 'playing', contentId: 1 })
})

test('from the preview to full screen and back the channel stays in one engine', async () => {
  const preview = new ChannelPreviewController(tv.c)
  await preview.preview(1, true)
  const { engine } = tv
  engine.start()
  expect(player.takeOver(preview)).toBe(true)
  await player.open(tv.sources.news)
  expect([phases(), preview.state.status]).toEqual([['playing'], 'idle'])
  expect(engine).toMatchObject({ opened: ['http://tv.test/news.ts'], volume: 1, isLowest: false })

  // The preview has no pause, so the paused channel plays on there.
  await player.pause()
  expect(preview.takeOver(player, true)).toBe(true)
  expect([player.state.phase, preview.state]).toMatchObject(['idle', { status: 'playing', channelId: 1 }])
  expect(engine).toMatchObject({ playing: true, volume: 0, isLowest: true })

  // A stream that has ended can't be taken over, and neither can a film.
  engine.playing = false
  engine.completions.emit()
  expect(player.takeOver(preview)).toBe(false)
  await preview.dispose()
  await watch('film', 3_600_000)
  expect(preview.takeOver(player, true)).toBe(false)
  expect(player.state.phase).toBe('playing')
})

test('a channel that breaks off on its way to full screen is opened there', async () => {
  const preview = new ChannelPreviewController(tv.c)
  await preview.preview(1, true)
  player.takeOver(preview)
  expect(player.state.phase).toBe('opening')
  tv.engine.fail('network')
  await player.open(tv.sources.news)
  tv.engine.start()
  expect([player.state.phase, tv.engine.opened.length]).toEqual(['playing', 2])
  await preview.dispose()
})

test('a film is sought in its length, a live channel not at all', async () => {
  await watch('film', 3_600_000)
  await player.seekTo(100_000)
  await player.seekBy(10_000)
  await player.seekBy(-200_000)
  await player.seekBy(4_000_000)
  expect(tv.engine.seeks).toEqual([100_000, 110_000, 0, 3_600_000])
  await player.pause()
  await player.seekTo(20_000)
  expect(player.state).toMatchObject({ phase: 'paused', positionMs: 20_000 })
  tv.engine.completions.emit()
  await player.replay()
  expect(tv.engine.opened).toHaveLength(2)
  await player.seekTo(50_000)
  tv.engine.start(3_600_000)
  expect(tv.engine.seeks.at(-1)).toBe(50_000)

  await watch('news')
  await player.seekBy(-10_000)
  expect(tv.engine.seeks).toHaveLength(6)
})

test.each([
  { archive: 'that knows seconds', catchupSource: 'http://tv.test/{utc}', opened: [0, 110, 100] },
  {
    archive: 'that knows minutes',
    catchupSource: 'http://tv.test/{start_hour}:{start_min}',
    opened: ['00:00', '00:02', '00:01'],
  },
])('an archive of unknown length $archive is opened elsewhere for a jump', async ({ catchupSource, opened }) => {
  const { pastNews } = tv.sources
  await player.open({ ...pastNews, channel: { ...pastNews.channel, catchupSource } })
  tv.engine.start()
  expect(player.state).toMatchObject({ durationMs: 3_600_000 })
  await playFor(100)
  await player.seekBy(10_000)
  tv.engine.start()
  await player.seekBy(-10_000)
  expect(tv.engine.opened).toEqual(opened.map((place) => `http://tv.test/${place}`))
})

test('what the browser or the keyboard pauses is paused', async () => {
  await watch('news')
  await tv.engine.pause()
  expect(player.state.phase).toBe('paused')
  await tv.engine.play()
  expect(player.state.phase).toBe('playing')
})

test('the viewer chooses tracks, and has the same after a break, and in the next film', async () => {
  const track = (id: string, language: string) => ({ id, language, title: null, codec: null, bitrate: null })
  const tracks = { audio: [track('1', 'de'), track('2', 'en')], subtitle: [track('3', 'en')], video: [] }
  await watch('film', 3_600_000)
  tv.engine.tracks = tracks
  await player.tracks.choose('audio', '2')
  await player.tracks.choose('subtitle', noSubtitles)
  tv.engine.fail('network')
  await seconds(7)
  tv.engine.trackChanges.emit(tracks)
  // The stream fails again before it plays, perhaps because of these tracks. So it gets its own ones.
  tv.engine.fail('network')
  await seconds(3)
  tv.engine.trackChanges.emit(tracks)
  await watch('recording')
  tv.engine.trackChanges.emit(tracks)
  const chosen = ['audio 2', 'subtitle no']
  expect(tv.engine.chosenTracks).toEqual([...chosen, ...chosen, ...chosen])
})

test('a film goes on where it was left, also after a failure', async () => {
  await player.open({ ...tv.sources.film, resumeAtMs: 600_000 })
  tv.engine.start(3_600_000)
  expect(tv.engine.seeks).toEqual([600_000])
  await playFor(5)
  tv.engine.fail('network')
  await seconds(10)
  expect(tv.engine.opened).toHaveLength(2)
  tv.engine.start(3_600_000)
  expect(tv.engine.seeks.at(-1)).toBe(605_000)
  await playFor(2)
  await seconds(20)
  expect(player.state).toMatchObject({ phase: 'failed', error: { kind: 'silent' } })
  await player.reopen()
  tv.engine.start(3_600_000)
  expect([tv.engines.length, tv.engine.seeks]).toEqual([2, [607_000]])
})

test('a key right after "Resume" counts from where the film has just gone on', async () => {
  await player.open(tv.sources.film, { resumeAtMs: 600_000 })
  tv.engine.durationChanges.emit((tv.engine.durationMs = 3_600_000))
  await seconds(0)
  tv.engine.start()
  await player.seekBy(10_000)
  expect(tv.engine.seeks).toEqual([600_000, 610_000])
})

test.each(['pastNews', 'recording'] as const)('%s goes on at its last position too', async (source) => {
  await watch(source, 3_600_000)
  await playFor(5)
  tv.engine.fail('codec')
  await player.reopen()
  tv.engine.start(3_600_000)
  expect(tv.engine.seeks).toEqual([5000])
  expect(await storedProgress()).toEqual([])
})

test('a past programme of unknown length goes on by its address', async () => {
  await watch('pastNews')
  await playFor(100)
  tv.engine.playing = false
  tv.engine.fail('network')
  await seconds(1)
  tv.engine.start()
  await playFor(70)
  await player.reopen()
  expect(tv.engine.opened).toEqual([0, 100, 170].map((start) => `http://tv.test/archive/${start}`))
  expect(tv.engine.seeks).toEqual([])
})

test('a film that fails five times in a row is given up', async () => {
  await player.open(tv.sources.film)
  tv.engine.refusal = new HttpFailure('connectionError', 'Connection refused')
  tv.engine.fail('unreachable')
  await seconds(1 + 2 + 4 + 8 + 16)
  expect(player.state).toMatchObject({
    phase: 'failed',
    error: { kind: 'network', reachability: 'reachable' },
  })
})

test('a film whose last second is broken has ended, and doesn’t begin again', async () => {
  await watch('film', 60_000)
  await playFor(2)
  tv.engine.fail('unknown')
  tv.engine.completions.emit()
  await seconds(10)
  expect([player.state.phase, tv.engine.opened.length]).toEqual(['ended', 1])
})

test('a film that ends before its time was watched, also once it is left', async () => {
  await watch('film', 7_200_000)
  await playFor(2)
  tv.engine.completions.emit()
  await player.stop()
  expect(await storedProgress()).toEqual([['movie', 1, '77', 7_200_000, 7_200_000]])
})

test('how far a film was watched is stored every 30 s, and when it is left', async () => {
  await watch('film', 3_600_000)
  await playFor(29)
  expect(await storedProgress()).toMatchObject([{ 3: 1000 }])
  await playFor(1)
  expect(await storedProgress()).toEqual([['movie', 1, '77', 30_000, 3_600_000]])
  await playFor(4)
  player.saveProgress()
  expect(await storedProgress()).toMatchObject([{ 3: 34_000 }])
  await playFor(4)
  await player.open(tv.sources.news)
  expect(await storedProgress()).toMatchObject([{ 3: 38_000 }])
})

test('a channel counts as watched once its picture moves', async () => {
  const watchedAt = async () => (await tv.db.channels.findById(1))!.lastWatchedAt
  await watch('news')
  tv.engine.moveTo(50_000)
  expect(await watchedAt()).toBeNull()
  tv.engine.moveTo(50_500)
  await vi.waitFor(async () => expect(await watchedAt()).not.toBeNull())
})

test('in the background nothing plays; back again it goes on, unless the user had paused it', async () => {
  await watch('news')
  await player.onAppPaused()
  expect(tv.engine.playing).toBe(false)
  await player.onAppResumed()
  expect([tv.engine.playing, player.state.phase]).toEqual([true, 'playing'])
  await player.pause()
  await player.onAppPaused()
  await player.onAppResumed()
  expect(player.state.phase).toBe('paused')

  // The program may also be paused while it is out of sight, such as by the sleep timer. It then stays paused.
  await player.resume()
  await player.onAppPaused()
  await player.pause()
  await player.onAppResumed()
  expect(player.state.phase).toBe('paused')
})

test('a film that was just opening, or is to open in the background, waits for the user to come back', async () => {
  const film = { ...tv.sources.film, resumeAtMs: 600_000 }
  await player.open(film)
  await player.onAppPaused()
  expect([player.isStandingBy, tv.engine.isDisposed]).toEqual([true, true])
  await player.onAppResumed()
  tv.engine.start(3_600_000)
  expect([tv.engines.length, tv.engine.seeks]).toEqual([2, [600_000]])

  await player.onAppPaused()
  await player.open(film)
  expect([player.isStandingBy, tv.engine.isDisposed]).toEqual([true, true])
  await player.onAppResumed()
  tv.engine.start(3_600_000)
  expect([tv.engines.length, tv.engine.seeks]).toEqual([3, [600_000]])
})

test.each(['network', 'decode'] as const)(
  'a stream that is lost in a pause waits for the end of the pause: %s',
  async (failure) => {
    await watch('news')
    await player.pause()
    tv.engine.fail(failure)
    await seconds(60)
    expect([player.state.phase, tv.engine.opened.length]).toEqual(['paused', 1])
    await player.resume()
    expect([player.state.phase, tv.engine.opened.length]).toEqual(['opening', 2])
  },
)

test('while another player has a film nothing of it is open here, and it goes on where the user wants', async () => {
  await watch('film', 600_000)
  await playFor(5)
  const { engine } = tv
  await player.standBy()
  expect([engine.isDisposed, player.state]).toMatchObject([
    true,
    { phase: 'paused', positionMs: 5000, durationMs: 600_000 },
  ])
  await player.seekBy(10_000)
  await player.resume()
  tv.engine.start(600_000)
  await seconds(1)
  expect([tv.engines.length, tv.engine.seeks]).toEqual([2, [15_000]])

  await player.open(tv.sources.pastNews, { resumeAtMs: 600_000 })
  await player.standBy()
  expect(player.state).toMatchObject({ phase: 'paused', positionMs: 600_000, durationMs: 3_600_000 })
})

test.each([
  { archive: 'sends in advance', leavesOut: true, lostAt: [35, 70, 105, 140] },
  { archive: 'sends as one watches', leavesOut: false, lostAt: [35, 35, 95, 95, 155] },
])('a past programme gets on though each connection breaks after 35 s, where its archive $archive', async (row) => {
  const { pastNews } = tv.sources
  const catchupSource = 'http://tv.test/{start_hour}:{start_min}'
  await player.open({ ...pastNews, channel: { ...pastNews.channel, catchupSource } })
  tv.engine.leavesOut = row.leavesOut
  const lostAt: number[] = []
  for (const _ of row.lostAt) {
    tv.engine.start()
    await playFor(35)
    lostAt.push(player.positionMs / 1000)
    // The provider is away for three attempts.
    for (let attempt = 0; attempt < 4; attempt++) {
      const { length } = tv.engine.opened
      tv.engine.playing = false
      tv.engine.fail('network')
      while (tv.engine.opened.length === length) await seconds(1)
    }
  }
  expect(lostAt).toEqual(row.lostAt)
})

test('the aspect is the one that was chosen for the playlist, for films too', async () => {
  await watch('news')
  expect([await player.cycleAspect(), await player.cycleAspect()]).toEqual(['fill', '16x9'])
  expect(player.state).toMatchObject({ phase: 'playing', aspect: '16x9' })
  await player.open(tv.sources.film)
  expect(player.state).toMatchObject({ aspect: '16x9' })
  await player.open(tv.sources.recording)
  expect(player.state).toMatchObject({ aspect: 'fit' })
})

test('another buffer length or decoder counts from the next opening on', async () => {
  await watch('news')
  await player.open(tv.sources.sport)
  expect(tv.engines).toHaveLength(1)
  tv.c.set(bufferSizeSetting, 12)
  expect(tv.engine.isDisposed).toBe(false)
  await player.open(tv.sources.news)
  tv.c.set(hardwareDecodeSetting, false)
  await player.open(tv.sources.news)
  expect(tv.engines.map(({ isDisposed }) => isDisposed)).toEqual([true, true, false])
})

test('without an address or an engine the state says so, and nothing sounds on', async () => {
  await watch('news')
  const { playlist, channel, programme } = tv.sources.pastNews
  await player.open({ kind: 'catchup', playlist, programme, channel: { ...channel, catchupSource: null } })
  expect(player.state).toMatchObject({ phase: 'unavailable', kind: 'other', contentId: 1 })
  expect(tv.engine.playing).toBe(false)
  const film = { ...tv.sources.film, movie: { ...tv.sources.film.movie, streamUrl: 'file:///etc/passwd' } }
  await player.open(film)
  expect(player.state).toMatchObject({ message: 'Only addresses of network streams can be played' })

  const build = () => Promise.reject(new Error('no libmpv'))
  tv.c.override(mainEngineFactory, () => ({ bufferSeconds: 8, hardwareDecoding: true, build }))
  tv.c.invalidate(mainEngineFactory)
  await player.open(tv.sources.news)
  expect(player.state).toMatchObject({
    phase: 'failed',
    error: { kind: 'unknown', message: 'Playback engine failed to start: Error: no libmpv' },
  })
})
