import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import { connectTimeoutSetting, receiveTimeoutSetting } from '../../../core/settings/app_settings.ts'
import { adultContentUnlocked } from '../../library/application/adult_content.ts'
import { isPlaylistRecording } from '../../library/application/recording_list.ts'
import { ChannelPreviewController, type ChannelPreviewState } from './channel_preview.ts'
import { fixturePlayer } from './fixture_player.ts'

let tv: Awaited<ReturnType<typeof fixturePlayer>>
let preview: ChannelPreviewController
let states: ChannelPreviewState[]

beforeEach(async () => {
  configureLogger({ print: () => {} })
  tv = await fixturePlayer()
  vi.useFakeTimers()
  preview = new ChannelPreviewController(tv.c)
  states = []
  preview.stateChanges.listen((state) => states.push(state))
})
afterEach(async () => {
  await preview.dispose()
  vi.useRealTimers()
  await tv[Symbol.asyncDispose]()
})

const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000)
const statuses = () => states.map(({ status, channelId }) => [status, channelId])
const write = (sql: string) => tv.db.transaction(({ connection }) => connection.run(sql))
const news = 1
const sport = 2
/** Waits in real time until this many streams were opened: the database doesn't follow the test's clock. */
const untilOpened = (times: number) =>
  vi.waitFor(() => expect(tv.engines.flatMap(({ opened }) => opened)).toHaveLength(times))

test('a focused channel plays small and muted, and tells that its host works', async () => {
  await preview.preview(sport, true)
  tv.engine.start()
  tv.engine.moveTo(500)
  tv.engine.moveTo(1000)
  tv.engine.fail('soundLeftOut')
  await preview.preview(sport, true)
  expect(tv.engine).toMatchObject({ opened: ['http://tv.test/sport.ts'], volume: 0, isLowest: true })
  expect(tv.engine.headers[0]).toMatchObject({ Referer: 'http://sport.test' })
  expect(tv.network.told).toEqual(['tv.test works'])
  expect(statuses().at(-1)).toEqual(['playing', sport])
})

test('of two channels focused quickly only the second one opens, and a channel that was left does not', async () => {
  await Promise.all([preview.preview(news, true), preview.preview(sport, true)])
  expect(tv.engine.opened).toEqual(['http://tv.test/sport.ts'])
  const opening = preview.preview(news, true)
  preview.release()
  await opening
  expect(tv.engines.flatMap(({ opened }) => opened)).toEqual(['http://tv.test/sport.ts'])
  expect(preview.state.status).toBe('idle')
})

test('a refused preview says so, and tries on ever more seldom until it plays', async () => {
  await preview.preview(news, true)
  for (const [waits, opened] of [
    [4, 2],
    [8, 3],
    [16, 4],
    [32, 5],
  ] as const) {
    tv.engine.fail('refused', {}, 'refused by http://tv.test/me/secret/1.ts')
    await seconds(waits - 0.1)
    expect(tv.engine.opened).toHaveLength(opened - 1)
    await seconds(0.1)
    await untilOpened(opened)
    expect(preview.state).toMatchObject({ status: 'error', message: 'refused by <url>' })
  }
  tv.engine.start()
  expect(preview.state.status).toBe('playing')
})

test('a channel that is refused because the last one still counts is opened again without a message', async () => {
  await preview.preview(news, true)
  tv.engine.fail('concurrent', { mayPass: true })
  expect(preview.state.status).toBe('loading')
  await seconds(1)
  await untilOpened(2)
  for (let i = 0; i < 3; i++) {
    tv.engine.start()
    for (let second = 1; second < 12; second++) {
      tv.engine.moveTo(second * 1000)
      await seconds(1)
    }
    tv.engine.fail('decode')
    await seconds(1)
    await untilOpened(3 + i)
  }
  expect(statuses()).not.toContainEqual(['error', news])
})

test("whoever chooses the failed channel again needn't wait", async () => {
  await preview.preview(news, true)
  tv.engine.fail('unavailable', { httpStatus: 503 })
  await preview.preview(news, true)
  expect(tv.engine.opened).toHaveLength(2)
  await seconds(10)
  expect(tv.engine.opened).toHaveLength(2)
})

test('once the network is back the failed channel is opened at once', async () => {
  await preview.preview(news, true)
  tv.network.setHealth('offline')
  tv.engine.fail('timeout')
  tv.network.setHealth('online')
  await untilOpened(2)
})

test('a channel whose connection a recording has taken comes back as soon as that ends', async () => {
  vi.useRealTimers()
  await preview.preview(news, true)
  const now = new Date()
  const id = await tv.db.recordings.insertRecording({
    playlistId: 1,
    status: 'running',
    channelNameAtRecordTime: 'Sport',
    scheduledStartAt: now,
    scheduledEndAt: now,
  })
  await vi.waitUntil(() => tv.c.read(isPlaylistRecording(1)))
  tv.engine.fail('concurrent')
  await tv.db.recordings.transitionStatus(id, 'running', 'completed', now)
  await expect.poll(() => tv.engine.opened.length, { timeout: 3000 }).toBe(2)
})

test.each<[string, () => void, number]>([
  ['ends', () => tv.engine.completions.emit(), 0],
  ['stands still', () => (tv.engine.buffering = true), 20],
])('a stream that %s is no longer called playing, and is opened again', async (_, breakOff, patienceSeconds) => {
  await preview.preview(news, true)
  tv.engine.start()
  tv.engine.moveTo(1000)
  breakOff()
  await seconds(Math.min(patienceSeconds, 3))
  expect(preview.state.status).toBe('loading')
  await seconds(patienceSeconds + 1)
  await untilOpened(2)
  tv.engine.start()
  expect(preview.state.status).toBe('playing')
})

test('a channel that sends nothing is left once the preview is given up: nobody would see what sounds later', async () => {
  await preview.preview(news, false)
  await vi.waitFor(async () => {
    await seconds(1)
    expect(preview.state.status).toBe('error')
  })
  expect(tv.engine.isDisposed).toBe(true)
})

test('a slow provider has as long to answer as in the player, and the picture then as long to go on as ever', async () => {
  tv.c.set(connectTimeoutSetting, 15)
  tv.c.set(receiveTimeoutSetting, 5)
  await preview.preview(news, true)
  await seconds(16)
  expect(preview.state.status).toBe('loading')
  tv.engine.start()
  tv.engine.moveTo(1000)
  await seconds(4)
  expect(tv.engine.opened).toHaveLength(1)
  await seconds(3)
  await untilOpened(2)
  await seconds(18)
  expect(preview.state.status).toBe('error')
})

test('a picture that moves again after a while plays', async () => {
  await preview.preview(news, true)
  tv.engine.start()
  await seconds(5)
  expect(preview.state.status).toBe('loading')
  tv.engine.moveTo(1000)
  await seconds(1)
  expect(preview.state.status).toBe('playing')
})

test('out of sight nothing sounds; back again it does, unless its channel was locked meanwhile', async () => {
  await write(
    `INSERT INTO categories (id, playlist_id, provider_category_id, name, kind) VALUES (1, 1, '1', 'Adults', 'live')`,
  )
  await write('UPDATE channels SET category_id = 1')
  await tv.settings.set('parental.lock_enabled_v1', true)
  tv.c.set(adultContentUnlocked, true)
  await preview.preview(news, false)
  tv.engine.start()
  await preview.onAppPaused()
  expect(tv.engine.isDisposed).toBe(true)
  await seconds(600)
  expect(tv.engines).toHaveLength(1)
  await preview.onAppResumed()
  expect(tv.engines.map(({ opened }) => opened.length)).toEqual([1, 1])

  await preview.onAppPaused()
  tv.c.set(adultContentUnlocked, false)
  await preview.onAppResumed()
  expect([preview.state.status, tv.engines.length]).toEqual(['idle', 2])
})

test('only failures of the network count against the host', async () => {
  await preview.preview(news, true)
  tv.engine.fail('unavailable', { httpStatus: 503 })
  await preview.retry()
  tv.engine.fail('timeout')
  expect(tv.network.told).toEqual(['tv.test: connectTimeout'])
})

test('addresses of files are not opened', async () => {
  await write(`UPDATE channels SET stream_url = 'file:///etc/passwd'`)
  await preview.preview(news, true)
  expect(preview.state).toMatchObject({
    status: 'error',
    message: 'only addresses of network streams can be previewed',
  })
  expect(tv.engine.opened).toEqual([])
})
