import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import { untilData } from '../../../core/state/until_data.ts'
import { adultContentUnlocked } from '../../library/application/adult_content.ts'
import { playerRouteArgs } from '../../locations.ts'
import { playlistList } from '../../library/application/playlist_state.ts'
import { castSession } from '../../playback/application/casting.ts'
import type { FakeEngine } from '../../playback/application/fake_engine.ts'
import { fixtureCastSession, fixturePlayer } from '../../playback/application/fixture_player.ts'
import { pendingChannelFocus } from '../../playback/application/live_preview.ts'
import { SplitView, splitView } from './split_view.ts'

let tv: Awaited<ReturnType<typeof fixturePlayer>>
let split: SplitView
let stop = () => {}

beforeEach(async () => {
  vi.stubGlobal('reportError', (error: unknown) => {
    throw error
  })
  configureLogger({ print: () => {} })
  tv = await fixturePlayer()
})
afterEach(async () => {
  stop()
  await tv[Symbol.asyncDispose]()
  vi.unstubAllGlobals()
})

/** Opens News, and then adds Sport beside it. */
async function open(limit: number | null) {
  await tv.db.transaction(({ connection }) =>
    connection.run('UPDATE playlists SET account_max_connections = ?', [limit]),
  )
  tv.c.invalidate(playlistList)
  await untilData(tv.c, playlistList, new AbortController().signal)
  const none = playerRouteArgs({ location: '', params: {}, query: new URLSearchParams() })
  const page = {
    setLocation() {},
    leave() {},
    goHome() {},
    playsElsewhere: async () => false,
    tellRefused() {},
  }
  split = new SplitView(tv.c, { ...none, playlistId: 1, itemId: 1 }, page)
  stop = split.start()
  await plays('news')
  split.add(tv.sources.sport.channel)
}

const openEngines = () => tv.engines.filter(({ isDisposed, opened }) => !isDisposed && opened.length > 0)
/** Waits until exactly these channels are open at the provider, and then lets their pictures come. */
async function plays(...expected: string[]) {
  const channels = () => openEngines().map(({ opened }) => opened.at(-1)!.match(/(\w+)\.ts$/)![1])
  await expect.poll(channels).toEqual(expected)
  for (const engine of openEngines()) if (!engine.playing) engine.start()
}

test('two channels play, the newer one with the sound, and the one that is left plays on as it did', async () => {
  await open(2)
  await plays('news', 'sport')
  const [news, sport] = openEngines()
  const heard = () => [news!.volume, sport!.volume]
  expect([heard(), news!.isLowest, sport!.isLowest]).toEqual([[0, 1], true, true])
  split.focus(0)
  expect(heard()).toEqual([1, 0])
  await tv.settings.set('player.splitViewQuality', 'auto')
  expect([news!.isLowest, sport!.isLowest]).toEqual([false, false])

  split.close(0)
  await expect.poll(() => news!.isDisposed).toBe(true)
  expect([sport!.opened.length, sport!.volume, sport!.isLowest]).toEqual([1, 1, false])
  expect(split.session.state.channel?.name).toBe('sport')
  expect(tv.c.read(splitView)).toEqual({ paneIds: [0], focusedPaneId: 0, heldPaneId: null, stills: [] })

  split.add(tv.sources.news.channel)
  await plays('sport', 'news')
  split.close(1)
  await plays('sport')
  expect(sport!.opened.length).toBe(1)
  expect(tv.c.read(pendingChannelFocus), 'where live TV begins').toBe(tv.sources.sport.channel.id)
})

test('with one connection the pane in focus has it, and never are two open', async () => {
  await open(1)
  await plays('sport')
  expect(tv.c.read(splitView).heldPaneId).toBe(0)
  split.focus(0)
  await plays('news')
  // The first pane keeps the channel that was just chosen, though it loses its connection before that channel opens.
  split.session.switchTo(tv.sources.sport.channel)
  split.focus(1)
  await plays('sport')
  split.focus(0)
  await plays('sport')
  expect([split.session.state.channel?.name, tv.mostOpen]).toEqual(['sport', 1])
  split.close(0)
  await plays('sport')
  expect(tv.c.read(splitView).heldPaneId).toBe(null)
})

test('after two streams have ended each other twice, only one of them plays', async () => {
  await open(null)
  await plays('news', 'sport')
  const [news, sport] = openEngines()
  const end = (engine: FakeEngine) => {
    engine.playing = false
    engine.completions.emit()
  }
  end(news!)
  await expect.poll(() => news!.opened.length, { timeout: 5000 }).toBe(2)
  news!.start()
  expect(tv.c.read(splitView).heldPaneId).toBe(null)
  end(sport!)
  await expect.poll(() => tv.c.read(splitView).heldPaneId).toBe(0)
  await plays('sport')
})

test('a second pane that opens and closes again and again, also without a picture, leaves one stream', async () => {
  await open(1)
  for (let i = 0; i < 50; i++) {
    split.close(i % 3 === 0 ? 0 : 1)
    if (i % 4 === 0) await new Promise(setImmediate)
    split.add(tv.sources[i % 2 ? 'news' : 'sport'].channel)
    if (i % 5 === 0) await new Promise(setImmediate)
    if (i % 7 === 0) split.focus(0)
  }
  split.keepOnly(0)
  await expect.poll(() => openEngines().length).toBe(1)
  stop()
  await expect.poll(() => openEngines().length).toBe(0)
  expect(tv.mostOpen).toBe(1)
})

test('a recording that ends the wrong one of two pictures gives the connection back to the one in focus', async () => {
  await open(2)
  await plays('news', 'sport')
  split.focus(0)
  const now = new Date()
  await tv.db.recordings.insertRecording({
    playlistId: 1,
    status: 'running',
    channelNameAtRecordTime: 'Sport',
    scheduledStartAt: now,
    scheduledEndAt: now,
  })
  await expect.poll(() => openEngines().length).toBe(1)
  expect(tv.c.read(splitView).heldPaneId).toBe(1)
  // The recording has ended the focused picture's stream. The picture played on from its buffer, and fails only now.
  openEngines()[0]!.fail('concurrent')
  await expect.poll(() => tv.engines.length).toBe(3)
  await plays('news')
})

test.each([
  { when: 'it plays', isCovered: false },
  { when: 'another page covers it', isCovered: true },
])('a second channel that is locked while $when leaves the first one alone', async ({ isCovered }) => {
  await tv.settings.set('parental.lock_enabled_v1', true)
  tv.c.set(adultContentUnlocked, true)
  await tv.db.transaction(({ connection }) =>
    connection.exec(`
      INSERT INTO categories (id, playlist_id, provider_category_id, name, kind) VALUES (1, 1, '1', 'XXX', 'live');
      UPDATE channels SET category_id = 1 WHERE name = 'sport'`),
  )
  await open(2)
  await plays('news', 'sport')
  if (isCovered) stop()
  tv.c.set(adultContentUnlocked, false)
  if (isCovered) stop = split.start()
  await plays('news')
  expect([split.isOn, openEngines()[0]!.volume]).toEqual([false, 1])
})

test('casting ends the split view, and the receiver gets the channel that was heard', async () => {
  await open(null)
  await plays('news', 'sport')
  tv.c.read(castSession)
  tv.casting.tell(fixtureCastSession)
  await expect.poll(() => tv.casting.loads.map(({ address }) => address)).toEqual(['http://tv.test/sport.ts'])
  expect(split.isOn).toBe(false)
})
