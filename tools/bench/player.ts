import { fileURLToPath } from 'node:url'
import { chromium, type Page } from 'playwright-core'
import { startPlayerProgram } from '../player/program.ts'
import { findChromium } from '../system_packages.mjs'
import type { WatchedEngine } from '../player/engines.ts'
import type { BenchRow } from './row.ts'

const library = fileURLToPath(import.meta.resolve('mpegts.js/dist/mpegts.js'))

export const playerRows: BenchRow[] = [
  {
    name: 'picture: open to the first picture / the same library on an empty page',
    goal: 1.2,
    async prepare() {
      const program = await startPlayerProgram()
      const flags = ['--autoplay-policy=no-user-gesture-required']
      const launch = (args: string[]) => chromium.launch({ executablePath: findChromium(), args })
      // The empty page reads straight from the provider, which our host would not let it do.
      const browsers = await Promise.all([launch(flags), launch([...flags, '--disable-web-security'])])
      const [page, empty] = await Promise.all(browsers.map((browser) => browser.newPage()))
      await empty!.setContent('<video></video>')
      await empty!.addScriptTag({ path: library })
      await page!.goto(program.address)
      await page!.waitForFunction(() => 'watchedEngine' in globalThis)
      const channel = (number: number) => `${program.provider.address}/live/demo/demo/${number}.ts`
      return {
        async run() {
          const floorMs = await firstPictureOfLibrary(empty!, channel(1))
          return (await firstPictureOfEngine(page!, channel(3))) / floorMs
        },
        async close() {
          await Promise.all(browsers.map((browser) => browser.close()))
          await program.close()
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
