import { afterEach, beforeEach, expect, test } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import type { ForeignStream } from '../../../platform/contracts.ts'
import { platform } from '../../../platform/services.ts'
import { launchExternalPlayer } from './external_player.ts'
import { fixturePlayer } from './fixture_player.ts'
import { channelPreview, paneController } from './players.ts'

let tv: Awaited<ReturnType<typeof fixturePlayer>>
let outcome: string
/** The streams that other programs got, and whether anything was still open here at that moment. */
let launched: { stream: ForeignStream; isOpenHere: boolean }[]

beforeEach(async () => {
  configureLogger({ print: () => {} })
  tv = await fixturePlayer()
  launched = []
  const launch = async (_player: string, stream: ForeignStream) => {
    launched.push({ stream, isOpenHere: tv.engines.some((engine) => !engine.isDisposed) })
    return outcome
  }
  Object.assign(tv.c.read(platform), { externalPlayers: { launch } })
})
afterEach(() => tv[Symbol.asyncDispose]())

test('the preview ends before another program gets the channel, and comes back only if that didn’t start', async () => {
  const preview = tv.c.read(channelPreview)
  for (outcome of ['notInstalled', 'started']) {
    await preview.preview(1, false)
    expect(await launchExternalPlayer(tv.c, 'vlc', tv.sources.sport)).toBe(outcome)
    expect(launched.at(-1)).toMatchObject({
      stream: { address: 'http://tv.test/sport.ts', headers: { Referer: 'http://sport.test' }, title: 'sport' },
      isOpenHere: false,
    })
    expect(preview.state.channelId).toBe(outcome === 'started' ? null : 1)
  }
  await expect.poll(async () => (await tv.db.channels.findById(2))!.lastWatchedAt).not.toBe(null)
})

test('of two channels side by side neither plays on, and what the user has paused stays so', async () => {
  const [first, second] = [0, 1].map((id) => tv.c.read(paneController(id)))
  await first!.open(tv.sources.news)
  tv.engine.start()
  await first!.pause()
  await second!.open(tv.sources.sport)
  tv.engine.start()
  outcome = 'notInstalled'
  await launchExternalPlayer(tv.c, 'vlc', tv.sources.sport)
  expect(launched).toMatchObject([{ isOpenHere: false }])
  expect([first!.state.phase, second!.state.phase]).toEqual(['paused', 'opening'])
})

test('a film goes there from its place on; an address that isn’t a stream’s goes nowhere, and the film plays on', async () => {
  outcome = 'started'
  const player = tv.c.read(paneController(0))
  await player.open(tv.sources.film, { resumeAtMs: 90_000 })
  tv.engine.start(600_000)
  const { sport } = tv.sources
  const streamUrl = 'file:///etc/passwd'
  expect(await launchExternalPlayer(tv.c, 'vlc', { ...sport, channel: { ...sport.channel, streamUrl } })).toBe('failed')
  expect([launched, player.state.phase]).toEqual([[], 'playing'])

  await launchExternalPlayer(tv.c, 'vlc', tv.sources.film)
  expect(launched).toMatchObject([{ stream: { title: 'Film', startSeconds: 90 }, isOpenHere: false }])
  expect(player.isStandingBy).toBe(true)
})
