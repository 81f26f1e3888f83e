import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startProvider, type SampleProvider } from '../../../../tools/provider/provider.ts'
import { TestProgram } from '../../../host/test_program.ts'
import { openConnection } from '../../../platform/node/open_database.ts'

let program: TestProgram
let provider: SampleProvider
beforeAll(async () => {
  ;[program, provider] = await Promise.all([TestProgram.start({ onboarding_completed_v1: true }), startProvider()])
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  connection.run(`UPDATE channels SET stream_url = ? || id || '.ts'`, [`${provider.address}/live/demo/demo/`])
  connection.close()
})
afterAll(async () => {
  await program.close()
  await provider.close()
})

test('Down plays the next channel, a channel key leads out of one that is gone, and Back leaves the provider', async () => {
  const page = await program.open('/player/1/1')
  await page.getByRole('heading', { name: 'News 1' }).waitFor()
  await expect.poll(() => isPlaying(page)).toBe(true)

  provider.faults.set('notFound', { only: '/2.ts' })
  await page.keyboard.press('ArrowDown')
  await page.getByRole('heading', { name: "This channel isn't available right now" }).waitFor()
  await page.keyboard.press('PageDown')
  await page.getByRole('heading', { name: 'Cinema 3' }).waitFor()
  await expect.poll(() => isPlaying(page)).toBe(true)
  expect(provider.openStreams).toBe(1)

  // The address has followed.
  await page.reload()
  await page.getByRole('heading', { name: 'Cinema 3' }).waitFor()
  await leave(page)
  await expect.poll(() => provider.openStreams).toBe(0)
  expect(pathOf(page)).toBe('/live')
})

test('whoever leaves a channel and opens the next one at once sees that', async () => {
  const page = await program.open('/player/1/1')
  await expect.poll(() => isPlaying(page)).toBe(true)
  await leave(page)
  await page.locator('[data-focused]').filter({ hasText: 'News 1 HD' }).waitFor()
  for (const key of ['ArrowDown', 'Enter', 'ArrowRight', 'Enter']) await page.keyboard.press(key)
  await page.getByRole('heading', { name: 'News 15' }).waitFor()
  await expect.poll(() => isPlaying(page)).toBe(true)
})

const pathOf = (page: Page) => new URL(page.url()).pathname

/** The first press closes the controls, as long as they are there. */
async function leave(page: Page) {
  do await page.keyboard.press('Escape')
  while (await page.evaluate(() => location.pathname.startsWith('/player')))
}

const isPlaying = (page: Page) =>
  page.evaluate(() => [...document.querySelectorAll('video')].some((video) => !video.paused && video.currentTime > 0.5))
