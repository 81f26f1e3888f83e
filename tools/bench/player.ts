import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright-core'
import { TestProgram } from '../../src/host/test_program.ts'
import { openConnection } from '../../src/platform/node/open_database.ts'
import { startPlayerProgram } from '../player/program.ts'
import { startProvider } from '../provider/provider.ts'
import type { WatchedEngine } from '../player/engines.ts'
import { launch } from './page_rows.ts'
import type { BenchRow } from './row.ts'

const library = fileURLToPath(import.meta.resolve('mpegts.js/dist/mpegts.js'))

const flags = ['--autoplay-policy=no-user-gesture-required']

/**
 * Opens a page that holds mpegts.js alone and reads straight from the provider, which a page of our host isn't allowed
 * to do.
 */
async function emptyPage() {
  const browser = await launch([...flags, '--disable-web-security'])
  const page = await browser.newPage()
  await page.setContent('<video></video>')
  await page.addScriptTag({ path: library })
  return page
}

export const playerRows: BenchRow[] = [
  {
    name: 'picture: open to the first picture / the same library on an empty page',
    goal: 0.7,
    async prepare() {
      const program = await startPlayerProgram()
      const [browser, empty] = await Promise.all([launch(flags), emptyPage()])
      const page = await browser.newPage()
      await page.goto(program.address)
      await page.waitForFunction(() => 'watchedEngine' in globalThis)
      const channel = (number: number) => `${program.provider.address}/live/demo/demo/${number}.ts`
      return {
        async run() {
          const floorMs = await firstPictureOfLibrary(empty, channel(1))
          return (await firstPictureOfEngine(page, channel(3))) / floorMs
        },
        async close() {
          await Promise.all([browser.close(), empty.context().browser()!.close()])
          await program.close()
        },
      }
    },
  },
  {
    name: "zap: key press to the next channel's first picture / the same",
    goal: 0.65,
    async prepare() {
      const [program, provider, empty] = await Promise.all([
        TestProgram.start({ onboarding_completed_v1: true }),
        startProvider(),
        emptyPage(),
      ])
      const address = `${provider.address}/live/demo/demo/`
      const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
      // Channels with odd numbers need no conversion.
      connection.run(`UPDATE channels SET stream_url = ? || (2 * (id % 40) + 1) || '.ts'`, [address])
      connection.close()
      const page = await program.open('/player/1/1')
      await page.waitForFunction(() => (document.querySelector('video')?.currentTime ?? 0) > 1)
      return {
        async run() {
          const floorMs = await firstPictureOfLibrary(empty, `${address}1.ts`)
          return (await firstPictureAfterKey(page, 'PageDown')) / floorMs
        },
        async close() {
          await Promise.all([program.close(), provider.close(), empty.context().browser()!.close()])
        },
      }
    },
  },
]

interface MpegtsPlayer {
  attachMediaElement(video: HTMLVideoElement): void
  load(): void
  destroy(): void
}
declare const mpegts: { createPlayer(source: object, settings: object): MpegtsPlayer }
declare const watchedEngine: () => Promise<WatchedEngine>

const firstPictureOfLibrary = (page: Page, url: string) =>
  page.evaluate(async (url) => {
    const video = document.querySelector('video')!
    const startedAt = performance.now()
    const shown = new Promise((resolve) => video.requestVideoFrameCallback(resolve))
    const settings = { enableWorker: true, enableStashBuffer: false }
    const player = mpegts.createPlayer({ type: 'mpegts', isLive: true, url }, settings)
    player.attachMediaElement(video)
    player.load()
    await Promise.all([video.play(), shown])
    const took = performance.now() - startedAt
    player.destroy()
    return took
  }, url)

const firstPictureOfEngine = (page: Page, url: string) =>
  page.evaluate(async (url) => {
    const { engine } = await watchedEngine()
    const place = document.getElementById('root')!
    engine.showIn(place)
    const startedAt = performance.now()
    const shown = new Promise((resolve) => place.querySelector('video')!.requestVideoFrameCallback(resolve))
    await engine.open(url, {})
    await shown
    const took = performance.now() - startedAt
    await engine.dispose()
    return took
  }, url)

const firstPictureAfterKey = (page: Page, key: string) =>
  page.evaluate(async (key) => {
    const video = document.querySelector('video')!
    const emptied = new Promise((resolve) => video.addEventListener('emptied', resolve, { once: true }))
    const pressedAt = performance.now()
    window.dispatchEvent(new KeyboardEvent('keydown', { key }))
    await emptied
    await new Promise((resolve) => video.requestVideoFrameCallback(resolve))
    return performance.now() - pressedAt
  }, key)
