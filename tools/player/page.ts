import { chromium } from 'playwright-core'
import { findChromium } from '../system_packages.mjs'
import { startPlayerProgram } from './program.ts'

/** For tests: the page of `npm run player` in a Chromium, ready to play. */
export async function openPlayerPage() {
  const program = await startPlayerProgram()
  const args = ['--autoplay-policy=no-user-gesture-required']
  const browser = await chromium.launch({ executablePath: findChromium(), args })
  const page = await browser.newPage()
  await page.goto(program.address)
  await page.waitForFunction(() => 'watchedEngine' in globalThis)
  return {
    ...program,
    page,
    async close() {
      await browser.close()
      await program.close()
    },
  }
}
