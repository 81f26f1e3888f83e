import { execFileSync } from 'node:child_process'
import type { Page } from 'playwright-core'
import { describe, expect, test } from 'vitest'
import { isLibmpvMissing } from '../../../host/mpv/fixture_players.ts'
import { prepareTests } from '../../../host/prepare_tests.ts'
import type { WatchedEngine } from '../../../../tools/player/engines.ts'
import { openPlayerPage } from '../../../../tools/player/page.ts'
import type { EngineOptions } from './create_engine.ts'
import type { StreamFailure } from '../../../core/errors/stream_failure.ts'
import type { EngineProfile, PlaybackStats } from '../player_engine.ts'

declare const watchedEngine: (profile: EngineProfile, options: EngineOptions) => Promise<WatchedEngine>
declare const main: WatchedEngine

let program: Awaited<ReturnType<typeof openPlayerPage>>
let page: Page

describe.skipIf(isLibmpvMissing())('with libmpv (Debian package libmpv2)', () => {
  prepareTests(async () => {
    program = await openPlayerPage()
    page = program.page
    await page.evaluate(async () => {
      const engine = await watchedEngine('fullScreen', { backend: 'libmpv' })
      engine.engine.showIn(document.body)
      Object.assign(globalThis, { main: engine })
    })
    return () => program.close()
  })

  const open = (path: string) =>
    page.evaluate((address) => main.open(address, { Referer: 'http://tv.test/' }), program.provider.address + path)
  const untilItPlays = () => expect.poll(() => page.evaluate(() => main.engine.playing)).toBe(true)
  const errors = () =>
    page.evaluate(() => main.events.filter(({ name }) => name === 'error').map(({ value }) => value as StreamFailure))

  test('a live stream: its picture, tracks and statistics', async () => {
    await open('/live/demo/demo/6.ts')
    await untilItPlays()
    await page.evaluate(() => main.engine.setStatsEnabled(true))
    await page.evaluate(() => main.engine.setAudioTrack('2'))
    await expect.poll(() => page.evaluate(() => main.engine.selection.audio)).toBe('2')
    expect(await page.evaluate(() => main.engine.tracks)).toMatchObject({
      audio: [
        { language: 'fre', codec: 'aac' },
        { language: 'eng', codec: 'aac' },
      ],
      subtitle: [{ language: 'fre' }, { language: expect.stringContaining('ger') }],
      video: [{}],
    })
    const stats = () =>
      page.evaluate(() => main.events.findLast(({ name }) => name === 'stats')?.value as PlaybackStats | undefined)
    await expect.poll(async () => (await stats())?.videoBitrateKbps).toBeGreaterThan(100)
    expect(await stats()).toMatchObject({ width: 1280, height: 720, videoCodec: 'h264', audioCodec: 'aac' })
    expect(await page.evaluate(async () => (await main.engine.captureFrame())?.width)).toBe(1280)
    const { requests } = program.provider
    expect(requests.map(({ headers }) => headers.referer)).toEqual(['http://tv.test/'])
  })

  test('a film from any place, to its end', async () => {
    await open('/movie/demo/demo/1.mkv')
    await expect.poll(() => page.evaluate(() => main.engine.durationMs)).toBeGreaterThan(59_000)
    await page.evaluate(() => main.engine.seek(main.engine.durationMs - 1500))
    await expect.poll(() => page.evaluate(() => main.events.some(({ name }) => name === 'completed'))).toBe(true)
    expect(await page.evaluate(() => main.engine.playing)).toBe(false)
    expect(await errors()).toEqual([])
  })

  test.each([
    { what: 'a refused login', path: '/live/refusedLogin/demo/1.ts', error: { kind: 'account', httpStatus: 401 } },
    { what: 'a missing item', path: '/live/notFound/demo/1.m3u8', error: { kind: 'gone', httpStatus: 404 } },
    { what: 'something else than a stream', path: '/guide.xml', error: { kind: 'webPage' } },
  ])('$what has its own kind', async ({ path, error }) => {
    await open(path)
    await expect.poll(errors).toMatchObject([error])
  })

  test('a library that dies is told as a failure, and the next stream gets another', async () => {
    await open('/live/demo/demo/1.ts')
    await untilItPlays()
    execFileSync('pkill', ['-KILL', '-P', String(process.pid), '-f', 'player_process'])
    await expect.poll(errors).toMatchObject([{ message: 'libmpv has ended' }])
    await open('/live/demo/demo/1.ts')
    await untilItPlays()
  })

  test('changes in a row leave nothing behind', async () => {
    for (let change = 0; change < 20; change++) {
      await open(`/live/demo/demo/${1 + (change % 2) * 2}.ts`)
      await untilItPlays()
      expect(program.provider.openStreams).toBeLessThanOrEqual(2)
    }
    await page.evaluate(() => main.engine.dispose())
    await expect.poll(() => program.provider.openStreams).toBe(0)
    await expect.poll(() => page.workers().length).toBe(0)
    expect(await page.locator('canvas').count()).toBe(0)
  })
})
