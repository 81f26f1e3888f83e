import type { Page } from 'playwright-core'
import { startBuiltGallery } from '../../src/gallery/server.ts'
import { channelsOf, launch, realPage, startProgram } from './page_rows.ts'
import type { BenchRow } from './row.ts'

/** For lists whose screens are still to come. */
async function startGallery(name: string) {
  const { address, close } = await startBuiltGallery('production')
  return { address: `${address}?page=${name}`, close }
}

async function startChannels() {
  const program = await startProgram(realPage)
  return { address: channelsOf(program.address), close: program.close }
}

type Start = () => Promise<{ address: string; close: () => Promise<void> }>

/** From a key press to the next frame: the median of each of these keys, and of them the worst. */
const keyRow = (what: string, steps: Partial<Record<Arrow, number>>, start: Start): BenchRow => ({
  name: `key: press to the next frame, ${what}, processor 6 x slower`,
  goal: 16,
  unit: 'ms',
  async prepare() {
    const { address, close } = await start()
    const browser = await launch()
    const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } })
    await page.goto(address)
    await page.locator('[data-focused]').first().waitFor()
    const session = await page.context().newCDPSession(page)
    await session.send('Emulation.setCPUThrottlingRate', { rate: 6 })
    await timeKeys(page)
    return {
      async run() {
        const medians: number[] = []
        for (const [key, count] of Object.entries(steps)) medians.push(await medianOf(page, `Arrow${key}`, count))
        return Math.max(...medians)
      },
      async close() {
        await browser.close()
        await close()
      },
    }
  },
})

type Arrow = 'Down' | 'Right' | 'Up' | 'Left'
declare const times: number[]

const timeKeys = (page: Page) =>
  page.evaluate(() => {
    const times: number[] = []
    Object.assign(globalThis, { times })
    window.addEventListener(
      'keydown',
      () => {
        const pressedAt = performance.now()
        requestAnimationFrame(() => {
          const { port1, port2 } = new MessageChannel()
          port1.onmessage = () => times.push(performance.now() - pressedAt)
          port2.postMessage(0)
        })
      },
      { capture: true },
    )
  })

async function medianOf(page: Page, key: string, count: number): Promise<number> {
  await page.evaluate(() => void (times.length = 0))
  for (let i = 0; i < count; i++) {
    await page.keyboard.press(key)
    await page.waitForTimeout(30)
  }
  const all = await page.evaluate(() => times)
  return all.sort((a, b) => a - b)[Math.floor(all.length / 2)]!
}

export const keyRows: BenchRow[] = [
  keyRow('50,000 channels', { Down: 60 }, startChannels),
  // Each run ends where it began.
  keyRow('2,000 rows of a guide', { Down: 30, Right: 6, Up: 30, Left: 6 }, () => startGallery('guide')),
  keyRow('500 rails of films', { Down: 20, Right: 20, Up: 20, Left: 20 }, () => startGallery('rails')),
]
