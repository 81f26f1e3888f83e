import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, expect, test, vi } from 'vitest'
import { startProvider, type SampleProvider } from '../../../../tools/provider/provider.ts'
import { seedTitles } from '../../../../tools/seed.ts'
import { prepareTests } from '../../../host/prepare_tests.ts'
import { leavePlayer, TestProgram } from '../../../host/test_program.ts'
import type { DeviceService } from '../../../platform/contracts.ts'
import { openConnection } from '../../../platform/node/open_database.ts'

let program: TestProgram
let provider: SampleProvider
prepareTests(async () => {
  provider = await startProvider()
  program = await TestProgram.start({ onboarding_completed_v1: true, 'startup.resumeLastChannel': false })
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  connection.run("UPDATE playlists SET kind = 'xtream', host = ?, username = 'demo', password = 'demo'", [
    provider.address,
  ])
  // News 1 and Sport 2, with twenty films and twenty series each.
  seedTitles(connection, 1, 40, 2)
  connection.run("UPDATE categories SET is_hidden = 1 WHERE name = 'Sport 2'")
  connection.run(
    "INSERT INTO watch_progress VALUES (1, 'movie', 7, '7', 600000, 6000000, 1), (1, 'movie', 8, '8', 1, 9, 1)",
  )
  connection.run("UPDATE movies SET youtube_trailer = 'a-B_3456789', plot = ?, enriched_at = ? WHERE id = 8", [
    'A keeper finds a letter. '.repeat(40),
    Date.now(),
  ])
  connection.close()
  return async () => {
    await program.close()
    await provider.close()
  }
})
afterEach(() => program.closePages())

/** The label or text of what has the focus. */
const focused = (page: Page) =>
  page
    .locator('[data-focused]')
    .last()
    .evaluate((element) => element.ariaLabel ?? (element as HTMLElement).innerText)

test('a film fills in by itself, goes on where it was left, and leads to others like it', async () => {
  const page = await program.open('/vod/7?pl=1&sid=7')
  await expect.poll(() => focused(page)).toBe('Resume · 10:00')
  await page.getByText('Director').waitFor()
  await page.getByText('1m').waitFor()
  expect(provider.requests.filter(({ path }) => path.includes('get_vod_info'))).toHaveLength(1)

  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Enter')
  await expect.poll(() => focused(page)).toBe('Remove Film 7 from favorites')
  await page.keyboard.press('Enter')
  await expect.poll(() => focused(page)).toBe('Add Film 7 to favorites')

  await page.keyboard.press('ArrowDown')
  await expect.poll(() => focused(page)).toContain('Film 20,')
  await page.keyboard.press('Enter')
  await expect.poll(() => page.url()).toContain('/vod/20?')
  await expect.poll(() => focused(page)).toBe('Play')
  // The second film's page has replaced the first one's, so Back leads to the list.
  await page.keyboard.press('Escape')
  await expect.poll(() => new URL(page.url()).pathname).toBe('/vod')
})

test('a film’s trailer opens in the browser, and the film can start over', async () => {
  const browser = vi.spyOn(program.host.services.device as DeviceService, 'openInBrowser').mockRejectedValue('none')
  const page = await program.open('/vod/8')
  await expect.poll(() => focused(page)).toContain('Resume')
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Enter')
  await page.getByText("Couldn't open the browser").waitFor()
  expect(browser.mock.lastCall?.[0]).toBe('https://www.youtube.com/watch?v=a-B_3456789')
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Enter')
  await expect.poll(() => page.url()).toContain('/player/vod/1/8?resume=0')
})

test('a long plot unfolds, and its button lies between the others and the similar films', async () => {
  const page = await program.open('/vod/8')
  await expect.poll(() => focused(page)).toContain('Resume')
  const height = async () => (await page.getByText('A keeper').boundingBox())!.height
  await page.getByRole('button', { name: 'More', exact: true }).waitFor()
  const before = await height()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await expect.poll(() => focused(page)).toBe('Less')
  expect(await height()).toBeGreaterThan(before)
  await page.keyboard.press('ArrowDown')
  await expect.poll(() => focused(page)).toContain('Film 20,')
  await page.keyboard.press('ArrowUp')
  await expect.poll(() => focused(page)).toBe('Less')
})

test('a film of a hidden category is not found', async () => {
  const page = await program.open('/vod/30')
  const heading = page.getByRole('heading', { name: 'Movie not found' })
  await heading.waitFor()
  // Nothing covers the heading.
  const { x, y, width, height } = (await heading.boundingBox())!
  const topmost = ([x, y]: number[]) => document.elementFromPoint(x!, y!)?.textContent
  await expect.poll(() => page.evaluate(topmost, [x + width / 2, y + height / 2])).toBe('Movie not found')
  await expect.poll(() => focused(page)).toBe('Back')
})

test('a series whose episodes were lost brings them again', async () => {
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  connection.run('UPDATE series SET episode_count = 3, enriched_at = ? WHERE id = 5', [Date.now()])
  connection.close()
  const page = await program.open('/series/1/5')
  await expect.poll(() => focused(page)).toBe('Play S1 E1')
})

test('a series brings its episodes, and the one that was played has the focus again', async () => {
  provider.faults.set('emptyList', { only: 'get_series_info', times: 1 })
  const page = await program.open('/series/1/3')
  await page.getByText("Couldn't load the episodes.").waitFor()
  await expect.poll(() => focused(page)).toBe('Try again')
  await page.keyboard.press('Enter')
  await expect.poll(() => focused(page)).toBe('Play S1 E1')
  await page.keyboard.press('ArrowDown')
  await expect.poll(() => focused(page)).toBe('Season 1 (3 episodes)')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowDown')
  await expect.poll(() => focused(page)).toContain('Play episode 2')
  await page.keyboard.press('Enter')
  await expect.poll(() => page.url()).toMatch(/\/player\/1\/episode\/\d+$/)
  await leavePlayer(page)
  await expect.poll(() => focused(page)).toContain('episode 2')
})
