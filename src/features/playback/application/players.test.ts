import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { ProgramPlayers } from '../../../../tools/player/engines.ts'
import { openPlayerPage } from '../../../../tools/player/page.ts'
import { prepareTests } from '../../../host/prepare_tests.ts'
import { AccessObjects } from '../../../database/access_objects.ts'
import { insertChannels, insertMovies } from '../../../database/fixture_rows.ts'
import type { Channel, Movie, Playlist } from '../../../database/records.ts'
import { openConnection } from '../../../platform/node/open_database.ts'
import type { PlayerState } from './player_state.ts'

// These tests use everything from the provider to the player: sample provider, host, engine and controller.
declare const programPlayers: () => ProgramPlayers
declare const players: ProgramPlayers
declare const phases: string[]
declare const stage: HTMLElement
declare const content: { playlist: Playlist; channel: Channel; movie: Movie }

let program: Awaited<ReturnType<typeof openPlayerPage>>
let page: Page

prepareTests(async () => {
  program = await openPlayerPage()
  page = program.page
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  const now = new Date()
  const common = { name: 'TV', kind: 'm3u_url', userAgent: 'Kodi', createdAt: now, updatedAt: now }
  const playlistId = new AccessObjects(connection).playlists.insertPlaylist(common)
  const { address } = program.provider
  const entry = { playlistId, providerStreamId: '1' }
  insertChannels(connection, [{ ...entry, name: 'News', streamUrl: `${address}/live/demo/demo/1.ts` }])
  insertMovies(connection, [{ ...entry, title: 'Film', streamUrl: `${address}/movie/demo/demo/1.mkv` }])
  connection.close()
  await page.evaluate(async () => {
    const players = programPlayers()
    const { playlists, channels, movies } = players.database
    const phases: string[] = []
    players.player.stateChanges.listen(({ phase }) => {
      if (phases.at(-1) !== phase) phases.push(phase)
    })
    // The elements in which screens would show the preview and the player.
    const [card, stage] = ['preview', 'player'].map((id) => Object.assign(document.createElement('div'), { id }))
    stage!.style.cssText = 'width: 400px; height: 100px'
    document.body.append(card!, stage!)
    players.preview.showIn(card!)
    Object.assign(globalThis, { stage })
    const playlist = await playlists.findPlaylistRow(1)
    const content = { playlist, channel: await channels.findById(1), movie: await movies.findMovieById(1) }
    Object.assign(globalThis, { players, phases, content })
  })
  return () => program.close()
})

const state = () => page.evaluate(() => players.player.state as PlayerState)
const phase = async () => (await state()).phase
const watch = () => page.evaluate(() => players.player.open({ kind: 'live', ...content }))

test('from the preview to full screen and back the picture never breaks, over one connection', async () => {
  program.provider.requests.length = 0
  await page.evaluate(() => players.preview.preview(content.channel.id, true))
  await expect.poll(() => page.evaluate(() => players.preview.state.status)).toBe('playing')
  const seen = await page.evaluate(async () => {
    const video = document.querySelector('video')!
    const places: string[] = []
    let wasBroken = video.paused
    let isOver = false
    const look = () => {
      const place = video.closest('#preview, #player')?.id ?? 'nowhere'
      if (places.at(-1) !== place) places.push(place)
      wasBroken ||= video.paused || video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA
      if (!isOver) requestAnimationFrame(look)
    }
    look()
    const frames = (count: number) =>
      new Promise<void>((resolve) => {
        const next = () => (count-- > 0 ? requestAnimationFrame(next) : resolve())
        next()
      })
    players.player.takeOver(players.preview)
    await frames(3)
    const leave = players.player.showIn(stage)
    await players.player.open({ kind: 'live', ...content })
    await frames(10)
    const { width, height } = video.getBoundingClientRect()
    players.preview.takeOver(players.player, true)
    await frames(3)
    leave()
    players.preview.showIn(document.getElementById('preview')!)
    await frames(10)
    isOver = true
    return { places, wasBroken, size: [width, height], status: players.preview.state.status }
  })
  const places = ['preview', 'player', 'preview']
  expect(seen).toEqual({ places, wasBroken: false, size: [400, 100], status: 'playing' })
  expect(program.provider.requests.length).toBe(1)
  await page.evaluate(() => {
    players.player.showIn(stage)
    return players.preview.stop()
  })
})

test('out of sight nothing plays, unless the picture has a window of its own', async () => {
  const look = (visibility: DocumentVisibilityState) =>
    page.evaluate((state) => {
      Object.defineProperty(document, 'visibilityState', { value: state, configurable: true })
      document.dispatchEvent(new Event('visibilitychange'))
    }, visibility)
  const previewed = () => page.evaluate(() => players.preview.state.status)
  await page.evaluate(() => players.preview.preview(content.channel.id, false))
  await expect.poll(previewed).toBe('playing')
  await look('hidden')
  await expect.poll(() => program.provider.openStreams).toBe(0)
  await look('visible')
  await expect.poll(previewed).toBe('playing')
  await page.evaluate(() => players.preview.stop())

  await watch()
  await expect.poll(phase).toBe('playing')
  await page.evaluate(() => {
    stage.onclick = () => players.player.enterPictureInPicture().catch(reportError)
  })
  await page.click('#player')
  await page.waitForFunction(() => document.pictureInPictureElement)
  await look('hidden')
  expect(await phase()).toBe('playing')
  await page.evaluate(() => document.exitPictureInPicture())
  await expect.poll(phase).toBe('paused')
  await look('visible')
  await expect.poll(phase).toBe('playing')

  // A player that stops closes its picture-in-picture window.
  await page.click('#player')
  await page.waitForFunction(() => document.pictureInPictureElement)
  await page.evaluate(() => players.player.stop())
  await page.waitForFunction(() => !document.pictureInPictureElement)
})

test('a stream that stands still says so, and comes back by itself', async () => {
  await watch()
  await expect.poll(phase).toBe('playing')
  program.provider.faults.set('frozenStream', { seconds: 0 })
  await expect.poll(phase).toBe('stalled')
  program.provider.faults.clear()
  await expect.poll(phase).toBe('playing')
})

test('lost packets end no channel, and pause none', async () => {
  await page.evaluate(() => phases.splice(0))
  program.provider.faults.set('lostPackets', { seconds: 1 })
  await watch()
  // Either the picture plays on beyond the loss, or the channel has been opened again more than once.
  const isPast = async () => {
    const now = await state()
    const openings = await page.evaluate(() => phases.filter((phase) => phase === 'opening').length)
    return openings > 2 || ('positionMs' in now && now.positionMs > 8000)
  }
  await expect.poll(isPast, { timeout: 30_000 }).toBe(true)
  program.provider.faults.clear()
  await expect.poll(phase).toBe('playing')
  expect(await page.evaluate(() => phases)).not.toContain('paused')
})

test('a stream that breaks is opened again, though the provider refuses that first, and a refused login is not', async () => {
  await watch()
  await expect.poll(phase).toBe('playing')
  program.provider.faults.set('refusedAfterCut', { seconds: 0, times: 1 })
  const lastPhases = () => page.evaluate(() => phases.slice(-3).join())
  await expect.poll(lastPhases).toBe('retrying,opening,playing')
  program.provider.faults.clear()

  program.provider.faults.set('refusedLogin')
  await watch()
  await expect.poll(state).toMatchObject({ phase: 'failed', error: { kind: 'account' } })
  program.provider.faults.clear()
})

test('a provider that goes on counting a broken stream is called that, and not a wrong login', async () => {
  await watch()
  await expect.poll(phase).toBe('playing')
  program.provider.faults.set('lateEnd', { seconds: 600, status: 404 })
  program.provider.faults.set('droppedStream', { seconds: 0, times: 1 })
  await expect.poll(state).toMatchObject({ phase: 'retrying', slow: true, error: { kind: 'concurrent' } })
  program.provider.faults.clear()
  await expect.poll(phase).toBe('playing')
})

test('a web page in place of a channel is called that, also where the channel has just played', async () => {
  await watch()
  await expect.poll(phase).toBe('playing')
  program.provider.faults.set('webPage')
  await watch()
  await expect.poll(state).toMatchObject({ phase: 'retrying', slow: true, error: { kind: 'webPage' } })
  program.provider.faults.clear()
  await expect.poll(phase).toBe('playing')
})

test('a film goes on where the program was closed', async () => {
  const film = () => page.evaluate(() => players.player.open({ kind: 'movie', ...content }))
  const positionMs = async () => {
    const now = await state()
    return now.phase === 'playing' ? now.positionMs : 0
  }
  await film()
  await expect.poll(positionMs).toBeGreaterThan(0)
  const left = 30_000
  await page.evaluate((at) => players.player.open({ kind: 'movie', ...content }, { resumeAtMs: at }), left)
  await expect.poll(positionMs).toBeGreaterThan(left)
  await expect.poll(positionMs).toBeGreaterThan(left + 2000)
  await page.close()
  await expect.poll(() => program.provider.openStreams).toBe(0)
  using database = new DatabaseSync(join(program.home, 'documents', 'qorvane.sqlite'))
  const [{ position }] = database.prepare('SELECT position_ms AS position FROM watch_progress').all() as [
    { position: number },
  ]
  expect(position).toBeGreaterThan(left + 2000)
  expect(position).toBeLessThan(left + 10_000)
})
