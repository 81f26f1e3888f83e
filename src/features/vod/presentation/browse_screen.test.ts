import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { seedTitles } from '../../../../tools/seed.ts'
import { prepareTests } from '../../../host/prepare_tests.ts'
import { chooseInMenu, TestProgram } from '../../../host/test_program.ts'
import { openConnection } from '../../../platform/node/open_database.ts'

let program: TestProgram
prepareTests(async () => {
  program = await TestProgram.start({ onboarding_completed_v1: true, 'startup.resumeLastChannel': false })
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  // News 1, Sport 2, Cinema 3 and Kids 4, a hundred films in each.
  seedTitles(connection, 1, 400, 4)
  connection.run(
    "INSERT INTO watch_progress VALUES (1, 'movie', 205, '205', 600000, 6000000, 1), (1, 'movie', 7, '7', 1, 9, 2)",
  )
  connection.close()
  return () => program.close()
})
afterEach(() => program.closePages())

/** The label or text of what has the focus. */
const focused = (page: Page) =>
  page
    .locator('[data-focused]')
    .last()
    .evaluate((element) => (element.ariaLabel ?? (element as HTMLElement).innerText).split(',')[0])

async function press(page: Page, key: string, times = 1) {
  for (let i = 0; i < times; i++) await page.keyboard.press(key)
}

test('a category that can’t be read for a while has its rail again', async () => {
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  const setRuntime = (minutes: string) => connection.run(`UPDATE movies SET runtime_min = ${minutes} WHERE id = 101`)
  // An integer beyond what JavaScript's numbers can hold makes the read fail.
  setRuntime('9007199254740993')
  const page = await program.open('/vod', { viewport: { width: 1280, height: 1800 } })
  const rail = (name: string) => page.getByRole('heading', { name })
  await rail('Cinema 3').waitFor()
  await expect.poll(() => rail('Sport 2').count()).toBe(0)
  setRuntime('NULL')
  connection.close()
  await rail('Sport 2').waitFor()
})

test('a tablet that is turned shows its categories as one that was always held so', async () => {
  const page = await program.open('/vod', { device: 'phone', viewport: { width: 1280, height: 800 }, hasTouch: true })
  const place = () => page.getByRole('button', { name: 'Kids 4', exact: true }).boundingBox()
  await place()
  await page.setViewportSize({ width: 800, height: 1280 })
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))))
  const turned = await place()
  await page.reload()
  expect(turned).toEqual(await place())
})

test('by remote: from the categories to a film far down, and back to it from wherever that leads', async () => {
  const page = await program.open('/vod')
  await expect.poll(() => focused(page)).toBe('All Movies')
  await page.getByRole('button', { name: 'Film 205' }).waitFor()
  await press(page, 'ArrowRight')
  await press(page, 'ArrowDown', 3)
  await expect.poll(() => focused(page)).toBe('Film 1')

  await press(page, 'ArrowRight', 9)
  await expect.poll(() => focused(page)).toBe('Film 10')
  await press(page, 'ArrowUp')
  expect(await focused(page)).toBe('See all ›')
  await press(page, 'Enter')
  await expect.poll(() => focused(page)).toBe('Film 1')
  await press(page, 'Escape')
  await expect.poll(() => focused(page)).toBe('Film 10')
  await press(page, 'ArrowUp')
  await press(page, 'Enter')
  await expect.poll(() => focused(page)).toBe('Film 1')

  // The category begins with 60 films, and gets more on the way down.
  for (const row of [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12]) {
    await press(page, 'ArrowDown')
    await expect.poll(() => focused(page)).toBe(`Film ${8 * row + 1}`)
  }
  await press(page, 'Enter')
  await expect.poll(() => new URL(page.url()).pathname).toBe('/vod/97')
  await press(page, 'Escape')
  await expect.poll(() => focused(page)).toBe('Film 97')
  await press(page, 'ArrowLeft', 2)
  await press(page, 'ArrowDown')
  await press(page, 'Enter')
  await expect.poll(() => focused(page)).toBe('All Series')
  await press(page, 'ArrowLeft')
  await press(page, 'ArrowUp')
  await press(page, 'Enter')
  await expect.poll(() => focused(page)).toBe('Film 97')

  await press(page, 'ArrowLeft')
  expect(await focused(page)).toBe('News 1')
  // Right waits until the films of the focused category are there.
  await press(page, 'ArrowDown')
  await press(page, 'ArrowRight')
  expect(await focused(page)).toBe('Sport 2')
  await page.getByRole('heading', { name: 'Sport 2' }).waitFor()
  await press(page, 'ArrowRight')
  await expect.poll(() => focused(page)).toBe('Film 101')

  await press(page, 'Escape')
  await expect.poll(() => focused(page)).toBe('Movies')
  await press(page, 'Enter')
  await expect.poll(() => focused(page)).toBe('Film 101')
  await page.reload()
  await expect.poll(() => focused(page)).toBe('Sport 2')
})

test('whoever comes back from home by remote sees the whole poster that has the focus', async () => {
  const page = await program.open('/home')
  await expect.poll(() => focused(page)).toBe('Movies')
  await press(page, 'Enter')
  await page.getByRole('button', { name: 'Film 205' }).waitFor()
  await press(page, 'ArrowRight')
  await press(page, 'ArrowDown', 2)
  const film = await focused(page)
  expect(film).toMatch(/^Film/)
  await press(page, 'Escape')
  await expect.poll(() => focused(page)).toBe('Movies')
  // The old page is still fading out when the new one opens.
  await press(page, 'Enter')
  await expect.poll(() => focused(page)).toBe(film)
  const end = async () => {
    const { y, height } = (await page.locator('[data-focused]').boundingBox())!
    return y + height
  }
  await expect.poll(end).toBeLessThanOrEqual(page.viewportSize()!.height)
})

test('a film that was begun goes on where it was left, until it is taken from the list', async () => {
  const page = await program.open('/vod')
  await page.locator('[data-focused]').waitFor()
  await press(page, 'ArrowUp', 2)
  await press(page, 'Enter')
  await page.getByRole('heading', { name: 'Recently added' }).waitFor()
  await press(page, 'ArrowRight')
  await expect.poll(() => focused(page)).toBe('Film 7')
  await chooseInMenu(page, 'Remove from Continue watching')
  await expect.poll(() => focused(page)).toBe('Film 205')
  await press(page, 'Enter')
  await expect.poll(() => page.url()).toContain('/player/vod/1/205?resume=600000')
})
