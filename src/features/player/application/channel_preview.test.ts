import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import { ChannelPreviewController, type ChannelPreviewState } from './channel_preview.ts'
import { FakeEngine } from './fake_engine.ts'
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

const statuses = () => states.map(({ status, channel }) => [status, channel?.name])
const news = () => tv.sources.news.channel
const sport = () => tv.sources.sport.channel

test('a focused channel plays small and muted, and tells that its host works', async () => {
  await preview.preview(sport(), true)
  tv.engine.start()
  tv.engine.moveTo(500)
  tv.engine.moveTo(1000)
  tv.engine.fail('No playable audio track', { kind: 'audioUnsupported' })
  await preview.preview(sport(), true)
  expect(tv.engine).toMatchObject({ opened: ['http://tv.test/sport.ts'], isMuted: true, isLowest: true })
  expect(tv.engine.headers[0]).toMatchObject({ Referer: 'http://sport.test' })
  expect(tv.network.told).toEqual(['tv.test works'])
  expect(statuses()).toEqual([
    ['loading', 'sport'],
    ['playing', 'sport'],
  ])
})

test('of two channels focused quickly only the second one opens; one that was left does not', async () => {
  await Promise.all([preview.preview(news(), true), preview.preview(sport(), true)])
  expect(tv.engine.opened).toEqual(['http://tv.test/sport.ts'])
  const opening = preview.preview(news(), true)
  preview.release()
  await opening
  expect(tv.engines.flatMap(({ opened }) => opened)).toEqual(['http://tv.test/sport.ts'])
  expect(preview.state.status).toBe('idle')
})

test('a refusal is forgiven once', async () => {
  await preview.preview(news(), true)
  tv.engine.fail('refused', { kind: 'refused' })
  await vi.advanceTimersByTimeAsync(1000)
  // The database answers outside the test's clock.
  await vi.waitFor(() => expect(tv.engine.opened).toHaveLength(2))
  tv.engine.fail('refused by http://tv.test/me/secret/1.ts', { kind: 'refused' })
  expect(preview.state).toMatchObject({ status: 'error', message: 'refused by <url>' })
  await preview.preview(news(), true)
  expect(tv.engine.opened).toHaveLength(3)
})

test('only failures of the network count against the host', async () => {
  await preview.preview(news(), true)
  tv.engine.fail('HTTP error 503')
  tv.engine.fail('Connection timed out')
  expect(tv.network.told).toEqual(['tv.test: connectTimeout'])
})

test('addresses of files are not opened', async () => {
  await preview.preview({ ...news(), streamUrl: 'file:///etc/passwd' }, true)
  expect(preview.state).toMatchObject({
    status: 'error',
    message: 'only http(s) stream addresses can be previewed',
  })
  expect(tv.engine.opened).toEqual([])
})

test('the engine changes hands while it plays, and only then', async () => {
  const opening = preview.preview(news(), true)
  expect(preview.takeEngineForHandoff(1, 1)).toBeNull()
  await opening
  tv.engine.start()
  expect(preview.takeEngineForHandoff(2, 1)).toBeNull()
  const { engine } = tv
  engine.moveTo(1000)
  expect(preview.takeEngineForHandoff(1, 1)).toBe(engine)
  expect([engine.isDisposed, preview.state.status]).toEqual([false, 'idle'])

  const parked = { engine, channelId: 1, playlistId: 1, hardwareDecoding: true }
  expect(await preview.adoptEngine(news(), parked, true)).toBe(true)
  expect([preview.state.status, engine.opened.length]).toEqual(['playing', 1])
  engine.moveTo(2000)
  expect(tv.network.told).toEqual(['tv.test works', 'tv.test works'])
  engine.completions.emit()
  expect(preview.takeEngineForHandoff(1, 1)).toBeNull()

  const slow = Object.assign(new FakeEngine(), { playing: true })
  expect(await preview.adoptEngine(news(), { ...parked, engine: slow, hardwareDecoding: false }, true)).toBe(false)
  expect(slow.isDisposed).toBe(true)
})
